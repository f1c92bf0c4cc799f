import type { SimpleCommand } from '../commands/index.ts';

const words = (text: string) => text.trim().split(/\s+/);

/** The user's own way to change folders may choose the versions of other tools, and behind docker may stand podman. */
const KEPT_PROGRAMS = words('cd pushd popd docker');
const PLAIN_PROGRAMS = words(`
  pwd dirs set echo printf test [ true false type command
  cat tac head tail wc nl grep egrep fgrep cut basename dirname realpath readlink stat du ls dir vdir
  paste tr comm join cmp column fold fmt expand unexpand rev od hexdump seq
  cksum sum md5 md5sum b2sum sha1sum sha224sum sha256sum sha384sum sha512sum
  whoami id groups uname nproc uptime free lscpu who ps pgrep pidof pstree top df lsof ss netstat locale tty
  ip ifconfig journalctl dmesg systemctl mount w vmstat sysctl nvidia-smi lsblk ulimit getconf bc expr
  which whereis date cal hostname arch sleep printenv crontab mdls sw_vers velto-agent`);

/**
 * These have no way to write a file or to start a program. They stay outside, where they see the real processes, ports,
 * devices and owners, where `cd` has an effect, and where one that ends early leaves the rest of a file to the next.
 * The walls would also take several times longer to build than most of them run.
 */
export const PLAIN_COMMANDS: ReadonlySet<string> = new Set([...KEPT_PROGRAMS, ...PLAIN_PROGRAMS]);

/** By these grep goes through folders, and comes upon the user's keys, which are hidden inside the walls. */
const GOES_THROUGH_FOLDERS = /^-(?:\w*[rRd]|-(?:rec|de|di))/;
/** By what the shell makes of its words: "grep -\r x" does so, and "grep x *" where a file is named "-r". */
export const searchesFolders = ({ name, words }: SimpleCommand): boolean =>
  /^[ef]?grep$/.test(name) &&
  words.some(
    ({ value, isPattern, isSplit }) =>
      isSplit || GOES_THROUGH_FOLDERS.test(value) || (isPattern && /^[*?[]/.test(value)),
  );

/** The others that the shipped rules let do more than tell their version. */
const CONFINED_PROGRAMS = words(`
  git find fd fdfind rg tree file strings sort uniq sed awk gawk mawk nawk xargs timeout diff jq shasum
  xxd tar unzip zipinfo zcat bzcat xzcat zstdcat base64 gzip gunzip xz zstd dpkg apt apt-cache npm pip pip3`);

const quoted = (names: readonly string[]) => names.map((name) => `'${name}'`).join(' ');

/** An agent's program puts the text of this file before each command. */
export const SHELL_SETUP_FILE = 'velto-shell-setup.sh';

/**
 * For a shell that knows the user's aliases and functions: the rules speak of programs, and behind "cat" must stand no
 * viewer that starts others. A function for one that is confined gives way to ours, and outside Explore it may be what
 * keeps the user's repository safe.
 */
export const FORGET_USER_NAMES = [
  `\\builtin unalias ${quoted([...PLAIN_PROGRAMS, ...CONFINED_PROGRAMS])} 2>/dev/null`,
  `\\builtin unset -f ${quoted(PLAIN_PROGRAMS)} 2>/dev/null`,
  ':\n',
].join('\n');
