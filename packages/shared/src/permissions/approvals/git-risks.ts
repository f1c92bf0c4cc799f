import { isDangerousCommand } from './permission-commands.ts';

/**
 * As "push" and "reset", these throw work away, send it off, show passwords, or name programs that git starts. Not so
 * to take a file out of the next commit, to be told what would go, or to say who works here.
 */
const ACTIONS = new RegExp(
  `^(?:${[
    'send-pack|send-email|(?:subtree|lfs) push|svn dcommit',
    'difftool|filter-branch|read-tree|checkout-index',
    String.raw`credential\S*|bisect run|submodule(?: -\S+)* foreach`,
    'stash (?:drop|clear)|reflog (?:expire|delete)',
    // Only the patch says which files it changes: in the home folder also those by which shells start.
    String.raw`apply(?! --(?:check|stat) [^-]\S*$)`,
    String.raw`restore(?! --staged(?: [^\s*?[-]\S*)+$)`,
    'clean(?! (?:-d?n|--dry-run))',
    String.raw`config(?!(?: --global)? user\.(?:name|email) )`,
    'rm(?!(?: -r)? --cached )',
    String.raw`(?:mv|switch|branch|worktree|submodule)(?: .*)? -(?:\w*[CDf]\w*|-f(?!ormat|il)\S*|-di\S*)`,
    String.raw`(?:clone|grep)(?: .*)? -\w*[cuO]\S*`,
  ].join('|')})(?: |$)`,
);
/** Other options bring settings, and an alias among them runs anything. */
const BEFORE_ACTION = /^(?:-[CP]|--no-pager|--no-optional-locks)$/;
/** By these git is told of a program. It takes any beginning of their names. */
const NAMES_PROGRAM = ['--config', '--exec', '--open-files-in-pager', '--upload-pack', '--template'];

export function isRiskyGit(args: readonly string[]): boolean {
  const at = args.findIndex((arg, index) => !arg.startsWith('-') && args[index - 1] !== '-C');
  if (at < 0) return false;
  const [action = '', ...rest] = args.slice(at);
  return (
    args.slice(0, at).some((arg) => arg.startsWith('-') && !BEFORE_ACTION.test(arg)) ||
    // A file's name may become the action: "git pus?", "git -C * add".
    /[*?[]/.test(args.slice(0, at + 1).join(' ')) ||
    isDangerousCommand(`git ${action}`) ||
    ACTIONS.test([action, ...rest].join(' ')) ||
    rest.some((arg) => /^--./.test(arg) && NAMES_PROGRAM.some((option) => option.startsWith(arg.split('=', 1)[0]!)))
  );
}
