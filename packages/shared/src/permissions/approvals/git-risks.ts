/**
 * Daily actions that throw work away here, send it off, or name programs that git starts. Not so to take a file out of
 * the next commit, to be told what would go, or to say who works here.
 */
const ACTIONS = new RegExp(
  `^(?:${[
    String.raw`lfs push|bisect (?:run|vi\S*)|submodule(?: -\S+)* foreach`,
    'stash (?:drop|clear)|reflog (?:expire|delete)',
    // Only the patch says which files it changes: in the home folder also those by which shells start.
    String.raw`apply(?! --(?:check|stat) [^-]\S*$)`,
    String.raw`restore(?! --staged(?: [^\s*?[-]\S*)+$)`,
    // The last word counts: "clean -n --no-dry-run -f".
    'clean(?! (?:-d?n|--dry-run)(?!.* --no-))',
    String.raw`config(?!(?: --global)? user\.(?:name|email) )`,
    'rm(?!(?: -r)? --cached (?!.*--no-))',
    String.raw`(?:mv|switch|branch|worktree|submodule)(?: .*)? -(?:\w*[CDMf]\w*|-f(?!ormat|il)\S*|-di\S*)`,
    String.raw`tag(?: .*)? -(?:\w*[df]\w*|-(?:d|f(?!ormat))\S*)`,
    // Over a branch of the same name: "+main:main".
    String.raw`(?:fetch|pull)(?: .*)? (?:\+|-\w*f|--fo)\S*`,
    String.raw`(?:(?:lfs )?clone|grep)(?: .*)? -\w*[cuO]\S*`,
    // Of the strategy "a/x" git starts the program "git-merge-a/x", which a repository can bring.
    String.raw`(?:merge|pull|cherry-pick|revert)(?: .*)? -(?:\w*s|-str\w*)[ =]?\S*/\S*`,
  ].join('|')})(?: |$)`,
);
/**
 * Of the others many start a program that they are told of, as "merge-index ./a.sh", or serve files to the network, and
 * behind an alias of the user's may stand "push".
 */
const DAILY_ACTIONS: ReadonlySet<string> = new Set(
  [
    'add am apply bisect blame branch cat-file check-ignore cherry-pick clean clone commit config describe diff',
    'fetch for-each-ref grep init lfs log ls-files ls-remote ls-tree merge merge-base mv notes pull',
    'range-diff reflog remote restore rev-list rev-parse revert rm shortlog show show-ref sparse-checkout stash status',
    'submodule switch tag update-index version worktree',
  ]
    .join(' ')
    .split(' '),
);
/** Other options bring settings, and an alias among them runs anything. */
const BEFORE_ACTION = /^(?:-[CP]|--no-pager|--no-optional-locks)$/;
/**
 * By these git is told of a program, or of a file to write: a branch may bring a link in its place, which leads to what
 * shells start with. It takes any beginning of their names.
 */
const RISKY_OPTIONS = ['--config', '--exec', '--open-files-in-pager', '--output', '--upload-pack', '--template'];

const findAction = (args: readonly string[]) =>
  args.findIndex((arg, index) => !arg.startsWith('-') && args[index - 1] !== '-C');

export function isRiskyGit(args: readonly string[]): boolean {
  const at = findAction(args);
  if (at < 0) return false;
  const [action = '', ...rest] = args.slice(at);
  return (
    args.slice(0, at).some((arg) => arg.startsWith('-') && !BEFORE_ACTION.test(arg)) ||
    // A file's name may become the action: "git pus?", "git -C * add".
    /[*?[]/.test(args.slice(0, at + 1).join(' ')) ||
    !DAILY_ACTIONS.has(action) ||
    ACTIONS.test([action, ...rest].join(' ')) ||
    rest.some((arg) => /^--./.test(arg) && RISKY_OPTIONS.some((option) => option.startsWith(arg.split('=', 1)[0]!)))
  );
}
