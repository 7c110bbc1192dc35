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
# A string over several lines can look like an entry, so it is one line until the end.
$mine =~ s/#.*|("""|''')(?s:.*?)\1|(["']).*?\2/$& =~ tr|\n|\1|r/ge;

sub is_listed { return $mine =~ /^[ \t"']*guest_path["' \t]*=[ \t]*["']\Q$_[0]\E["']/mi }

# Whether an entry can be added or removed before this text. Otherwise a key at its beginning, or a [modules.TABLE]
# before its first entry, would get into another entry.
sub is_apart {
  my ($first) = $_[0] =~ /^[ \t]*([^#\s])/m;
  my ($table) = $_[0] =~ /^[ \t"'[]*modules[ \t"']*([].])/m;
  return ($first // '[') eq '[' && ($table // ']') eq ']';
}

my $line = "# Add further modules below.\n";
my $comment = qr/(?!$line)[ \t]*#/;
my %changed;
for my $path (keys %base) {
  if ($next{$path}) {
    # b.xex has the folder generated/b_2 only while there is a b.dll.
    @changed{$base{$path} =~ /".*"/g} = $next{$path} =~ /".*"/g;
  } elsif (is_listed($path)) {
    my ($before, $after) = split /^\Q$base{$path}\E/m, $mine, 2;
    # A comment that touches the entry is about it.
    exit 1 if !defined $after || $before =~ /(?:\A|\n)$comment.*\n\z/ || $after =~ /\A$comment/ || !is_apart($after);
    $before =~ s/\n\n\z/\n/ if $after !~ /\A./;
    $mine = $before . $after;
  }
}
$mine =~ s/#.*|"[^"\n]*"/$changed{$&} \/\/ $&/ge;
my $found = join '', map { "\n$next{$_}" } grep { !$base{$_} && !is_listed($_) } sort keys %next;
# They cannot join modules = [...], or [modules.TABLE] without an entry.
exit 1 if $found && $mine !~ /^[ \t]*\[\[ *modules *]]/m && $mine =~ /^[ \t"'[]*modules\b/m;
# Earlier versions left the line out.
$mine =~ /^$line/m or $mine =~ s/^(?=\n\[\[modules]]\n)|\z/\n$line/m;
my ($before, $after) = split /^\n$line/m, $mine, 2;
$mine = defined $after && is_apart($after) ? "$before$found\n$line$after" : "$mine$found";
print $mine =~ tr/\1/\n/r;
