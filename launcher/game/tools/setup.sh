#!/usr/bin/env bash
# Installs what building the SDK needs. The launcher runs this when it has no build pack.
set -euo pipefail
exec bash "$(realpath -m "$0/../../sdk/scripts/setup")"
