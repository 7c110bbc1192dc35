#!/usr/bin/env bash
# Installs what building the SDK needs. The launcher runs this when it has no build pack.
set -euo pipefail
exec bash "$(dirname "$0")/../sdk/scripts/setup"
