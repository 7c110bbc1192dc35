# perl -0777 merge_manifest.pl NEXT BASE MINE: prints MINE, a manifest that a porter has changed, with the libraries
# that only NEXT has, and without those that only BASE has. scripts/play has created these two now and the last time.
# Fails if the porter has changed an entry that has to go. diff3 would move his changes to another library, because all
# entries look alike.
use strict;
use warnings;

sub entries { return map { /^guest_path = "(.*)"/m, $_ } shift =~ /^\[\[modules]]\n(?:.+\n)*/mg }

my ($next, $base, $mine) = <>;
my %next = entries($next);
my %base = entries($base);
# A string over several lines can look like an entry.
$mine =~ s/#.*|("""|''')(?s:.*?)\1|(["']).*?\2/$& =~ tr|\n|\1|r/ge;

sub is_listed { return $mine =~ /^[ \t"']*guest_path["' \t]*=[ \t]*["']\Q$_[0]\E["']/mi }

# What follows must not get into another entry: neither a key nor, up to the next entry, [modules.TABLE].
my $end = qr/(?=(?:\s+|#.*)*+(?:\[|\z))(?!(?>(?s:.*?)^[ \t]*\[+[ \t"']*modules\b)[ \t"']*\.)/m;
my %changed;
for my $path (keys %base) {
  if ($next{$path}) {
    @changed{$base{$path} =~ /".*"/g} = $next{$path} =~ /".*"/g;
  } elsif (is_listed($path)) {
    my ($before, $after) = split /\Q$base{$path}\E/, $mine, 2;
    # A comment that touches the entry is about it.
    exit 1 unless defined $after && $before =~ /\n(?![ \t]*#).*\n\z/ && $after =~ /\A(?![ \t]*#)$end/;
    $after =~ s/\A\n// if $before =~ /\n\n\z/;
    $mine = $before . $after;
  }
}
$mine =~ s/#.*|"[^"\n]*"/$changed{$&} \/\/ $&/ge;
my $found = join '', map { "\n$next{$_}" } grep { !$base{$_} && !is_listed($_) } sort keys %next;
# They cannot join modules = [...], or [modules.TABLE] without an entry.
exit 1 if $found && $mine =~ /^[ \t"'[]*modules\b.*/m && $& !~ /\[\[ *modules *]]/;
my $line = "\n# Add further modules below.\n";
# Earlier versions left it out.
$mine =~ /$line/ or $mine =~ s/^(?=\n\[\[modules]]\n)|\z/$line/m;
$mine =~ s/^(?=$line$end)/$found/m or $mine .= $found;
print $mine =~ tr/\1/\n/r;
