/*
 * Pins down what the permission gate answers to a tool call, mostly in Explore, whose mode is
 * called 'safe' here, and now and then in Ask and Allow All. Each test gets a fresh session
 * fixture, and its calls go through `session.check`, often by way of `judge`, which cuts the
 * answer down to one line that a table can hold. Rules come in through `session.writeRules`:
 * without a second argument they hold for the workspace, with one for that source alone. Several
 * tests make real folders and links, because the gate follows a path on disk before it answers.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { normalizePath } from '@velto/core/paths';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeSessionFixture, type SessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { saysItWrites } from '../../mcp/offered-tools.ts';

/**
 * Replaced before each test, so a mode set or rules written in one test stay with that test's own
 * fixture.
 */
let session: SessionFixture;
beforeEach(() => {
  session = makeSessionFixture();
  session.setMode('safe');
});
afterEach(() => {
  // Comes before the disposal, so that a faked `process.platform` is gone by the time folders are
  // cleaned up and the next test starts.
  vi.restoreAllMocks();
  session.dispose();
});

/** The first line of a refusal, or "allow". */
function judge(toolName: string, input: Record<string, unknown> = {}): string {
  const result = session.check(toolName, input);
  // Other types come back as they are, which is why 'modify' and 'prompt' turn up as answers too.
  // A reason may run over several lines, and only the first is compared.
  return result.type === 'block' ? result.reason.split('\n')[0]! : result.type;
}

// Each row holds a tool, its input and the exact answer. An MCP tool is judged by the words of its
// name, however they are joined: `getOrCreateUser` and `get_DELETE_all` are refused although they
// begin with "get". A word that could be a verb but belongs to a noun does no harm, as in
// `get_merge_request`, while `list_share_with_user` is refused.
it.each<[string, object, string]>([
  ['Read', {}, 'allow'],
  ['Skill', {}, 'allow'],
  ['mcp__session__SubmitPlan', {}, 'allow'],
  ['mcp__session__browser_open', {}, 'allow'],
  ['mcp__session__get_session_info', {}, 'allow'],
  ['mcp__session__set_session_labels', {}, 'Session configuration changes are blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to create, update, or delete sources and agents.'],
  ['mcp__linear__list_issues', {}, 'allow'],
  ['mcp__linear__getIssue', {}, 'allow'],
  ['mcp__acme__acme_list_channels', {}, 'allow'],
  ['mcp__linear__get_merge_request', {}, 'allow'],
  ['mcp__linear__get_workflow_run', {}, 'allow'],
  ['mcp__linear__list_pull_requests', {}, 'allow'],
  ['mcp__linear__get_share_link', {}, 'allow'],
  ['mcp__linear__create_issue', {}, 'MCP write operations are blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to make changes.'],
  ['mcp__linear__get_and_delete_issue', {}, 'MCP write operations are blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to make changes.'],
  // Some server's own tool, which has no method that could make it a GET.
  ['mcp__acme__api_delete_user', { id: 1 }, 'MCP write operations are blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to make changes.'],
  ['mcp__acme__api_acme', { path: '/users' }, 'allow'],
  ['mcp__acme__api_acme', { method: 'POST', path: '/users' }, 'API POST /users is blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to make changes.'],
  ['api_acme', { method: 'delete' }, 'API delete  is blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to make changes.'],
  ...['drop_view', 'rename_list', 'search_replace', 'searchReplace', 'getOrCreateUser', 'list_prune', 'get_DELETE_all', 'findAndREMOVE', 'find_rm', 'listFlush', 'Task', 'wipe__Read', 'browser_tool', 'api_delete_file', 'api_acme_purge', 'acme_drop_view', 'acme_get_and_wipe', 'other_list', 'view_alter', 'searchReindex', 'list_post', 'list_push', 'listTransfer', 'view_refresh', 'list_share_with_user'].map(
    (name): [string, object, string] => [`mcp__acme__${name}`, { path: '/a' }, 'MCP write operations are blocked in Explore. Switch to Ask or Allow All mode (SHIFT+TAB) to make changes.'],
  ),
  ['Bash', {}, 'Bash command is missing or invalid. Switch to Ask or Allow All mode (SHIFT+TAB) to run it.'],
  ['Bash', { command: 'git status' }, 'modify'],
  ['Bash', { command: 'rm -rf build' }, 'Bash command `rm -rf build` is not in the read-only allowlist.'],
])('answers %s %j in Explore mode', (toolName, input, answer) => {
  // The spread makes a plain record of what the table types as `object`, and a copy, so a check
  // can't change the row.
  expect(judge(toolName, { ...input })).toBe(answer);
}); // prettier-ignore

it.each([
  ['ls -la > PLANS/listing.txt', 'allow'],
  ['(ls; pwd) >> "PLANS/new folder/a.txt"', 'allow'],
  ['rm -rf build > PLANS/log.txt', 'Bash command `rm -rf build` is not in the read-only allowlist.'],
  ['cat a > /tmp/out.txt', 'Write blocked (Explore mode) - target not in allowed folders:'],
  ['echo "> PLANS/a" > ~/.zshrc', 'Write blocked (Explore mode) - target not in allowed folders:'],
  ['echo x > PLANS/a > /tmp/out.txt', 'Write blocked (Explore mode) - target not in allowed folders:'],
  ['echo x > PLANS/../../../x', 'Write blocked (Explore mode) - target not in allowed folders:'],
  ['echo x > PLANS-x', 'Write blocked (Explore mode) - target not in allowed folders:'],
  ['cd / && echo x > plans/a', 'Write blocked (Explore mode) - target not in allowed folders:'],
  ['echo x > PLANS/*', 'Bash command blocked: contains ">" operator. This overwrites file contents. Run commands separately or switch to Ask mode.'],
  ['cat > PLANS/a <<EOF\n$(rm x)\nEOF', 'Bash command blocked: contains "<<" operator. This here-document could inject arbitrary content. Run commands separately or switch to Ask mode.'],
])('lets output into the session\'s folders only: %s', (command, answer) => {
  // The plans folder is made per test, after the table was built, so its path is filled in here.
  // Only capitals are replaced: `plans/a` after `cd /` stays relative and means `/plans/a`.
  // `PLANS-x` becomes a neighbour whose path merely begins like the folder's.
  expect(judge('Bash', { command: command.replaceAll('PLANS', normalizePath(session.plans)) })).toBe(answer);
}); // prettier-ignore

it('lets files into the plans folder, and nowhere through a link in it', () => {
  const { plans, root } = session;
  mkdirSync(join(root, 'elsewhere'));
  symlinkSync(join(root, 'elsewhere'), join(plans, 'link'));
  // Nothing exists at the target, so a mere look for the file would take `dangling` for a new
  // plan, while writing to it would create `missing.txt` outside the folder.
  symlinkSync(join(root, 'missing.txt'), join(plans, 'dangling'));
  // Cuts "Write blocked (Explore mode) - target…" down to "Write blocked"; 'allow' has no bracket
  // and stays whole.
  const write = (path: string) => judge('Write', { file_path: path }).split(' (')[0];
  expect(write(join(plans, 'new/folder/plan.md'))).toBe('allow');
  expect(write(join(plans, 'link/plan.md'))).toBe('Write blocked');
  expect(write(join(plans, 'dangling'))).toBe('Write blocked');
  // Written as a template because `join` would shorten `link/..` away. Shortened, the path is
  // `a.txt` in the plans folder; followed through the link, it is `a.txt` in the root, so the gate
  // has to refuse it.
  expect(judge('Bash', { command: `echo x > ${plans}/link/../a.txt` })).toContain('Write blocked');
  expect(write(join(root, 'a.txt'))).toBe('Write blocked');
  // The notebook is what changes.
  const notebook = { file_path: join(plans, 'a.ipynb'), notebook_path: join(root, 'a.ipynb') };
  // Going by `file_path` would allow this call, since that path lies in the plans folder.
  expect(judge('NotebookEdit', notebook)).toContain('NotebookEdit blocked');
});

it('follows the rules of the workspace and keeps those of a source to the source', () => {
  session.writeRules({
    allowedWritePaths: ['~/notes/**'],
    blockedTools: ['WebFetch', 'browser_tool'],
    deniedBashPatterns: ['^cat\\b'],
    deniedMcpPatterns: ['^mcp__acme__'],
  });
  // These rules belong to `linear`; the calls to `acme` below show that they don't spread.
  session.writeRules(
    { allowedMcpPatterns: ['create|close'], allowedApiEndpoints: [{ method: 'POST', path: '^/search$' }] },
    'linear',
  );
  expect(judge('Write', { file_path: '~/notes/a/b.md' })).toBe('modify');
  expect(judge('Write', { file_path: '~/notesx/a.md' })).toContain('Write blocked');
  expect(judge('WebFetch')).toContain('WebFetch is blocked');
  // The rule says `browser_tool` without the prefix; the gate tries the name both with and without
  // `mcp__session__`.
  expect(judge('mcp__session__browser_tool')).toContain('blocked');
  // The same call is allowed in the first table. The denied pattern turns it round, though it is
  // worded as an API call because the tool is one.
  expect(judge('mcp__acme__api_acme', { path: '/users' })).toContain('API GET /users is blocked');
  expect(judge('Bash', { command: 'cat a.txt' })).toContain('not in the read-only allowlist');
  expect(judge('mcp__linear__close_issue')).toBe('allow');
  expect(judge('mcp__acme__close_issue')).toContain('blocked');
  // Holding `mcp__linear__` further in doesn't make it a tool of `linear`: the name begins with
  // `mcp__acme__`.
  expect(judge('mcp__acme__mcp__linear__close_issue')).toContain('blocked');
  // The rule says POST and the call says post, so the case of a method must not matter.
  expect(judge('api_linear', { method: 'post', path: '/search' })).toBe('allow');
});

it('lets no link lead out of a folder that a rule allows', () => {
  const notes = join(session.root, 'notes');
  mkdirSync(notes);
  // A relative target counts from the link's own folder, so this one leads to `.profile` in the
  // root, outside `notes`.
  symlinkSync('../.profile', join(notes, 'todo.md'));
  symlinkSync(notes, join(session.root, 'linked'));
  session.writeRules({ allowedWritePaths: [`${notes}/**`, `${session.root}/linked/*.md`] });
  const write = (name: string) => session.check('Write', { file_path: join(session.root, name) }).type;
  expect(['notes/new/a.md', 'linked/a.md', 'notes/todo.md', 'linked/todo.md'].map(write)).toEqual([
    'allow',
    'allow',
    'block',
    'block',
  ]);
});

// A step of ".." is refused in each form that a URL parser reads as one: `%2E.`, behind a
// backslash, or with a tab between the dots. The dots in `a..b` are part of a name, and those
// after "?" belong to the query, so neither moves the path.
it.each([
  ['/search/a..b?next=/../', true],
  ['/search/../delete', false],
  ['/search/%2E./delete', false],
  ['/search\\..\\delete', false],
  ['/search/.\t./delete', false],
  ['/search/..?all', false],
  ['/delete?next=/search', false],
  ['/delete#/search', false],
])('a rule for an endpoint covers %j: %s', (path, isCovered) => {
  // The pattern has no "^" or "$", and "/search" occurs in each row's path. The refusals thus come
  // from how the address is read, such as leaving out what follows "?" or "#", and not from the
  // pattern.
  session.writeRules({ allowedApiEndpoints: [{ method: 'POST', path: '/search' }] }, 'linear');
  expect(judge('api_linear', { method: 'POST', path }) === 'allow').toBe(isCovered);
});

// The last two columns are the answers in Explore and in Ask; Allow All must say 'allow' to each
// row. `bash` in lower case misses the gate's branch for `Bash`, so its line isn't examined and it
// is refused like an unknown tool.
it.each([
  ['Agent', {}, 'allow', 'allow'],
  ['TaskStop', {}, 'allow', 'allow'],
  ['Task', { isolation: 'worktree' }, 'block', 'prompt'],
  ['Agent', { isolation: 'remote' }, 'block', 'prompt'],
  ['Workflow', { script: 'x' }, 'block', 'prompt'],
  ['EnterWorktree', {}, 'block', 'prompt'],
  ['bash', { command: 'rm a' }, 'block', 'prompt'],
])('answers %s %j with %s in Explore and %s in Ask', (toolName, input, explore, ask) => {
  const answers = (['safe', 'ask', 'allow-all'] as const).map((mode) => {
    session.setMode(mode);
    return session.check(toolName, input).type;
  });
  expect(answers).toEqual([explore, ask, 'allow']);
});

// These are names that some file system takes for `.git`: case is ignored on many, Windows drops a
// trailing dot and may know the folder as `GIT~1`, and macOS may ignore the invisible character.
// `link/config` gets there through a link.
it.each(['.git', '.git/config', 'a/.GiT/hooks/x', '.git./config', 'GIT~1/config', '.g\u200Cit/config', 'link/config'])(
  'lets nobody write a repository as %s',
  (name) => {
    const { plans, root } = session;
    mkdirSync(join(plans, 'old/.git'), { recursive: true });
    symlinkSync(join(plans, 'old/.git'), join(plans, 'link'));
    // Allows everything below the root, so that a refusal can come only from the check for
    // repositories and not from the folder.
    session.writeRules({ allowedWritePaths: [`${root}/**`] });
    const path = join(plans, name);
    expect(session.check('Write', { file_path: path }).type).toBe('block');
    expect(session.check('Bash', { command: `echo x > '${path}'` }).type).toBe('block');
    // The counterpart: `a.git` and `.gitignore` contain the word but aren't the folder, and must
    // stay writable.
    expect(judge('Write', { file_path: join(plans, 'a.git/.gitignore') })).toBe('allow');
  },
);

it('keeps the output of a script out of a repository too', () => {
  // The path arrives in `outputFile` here, which the check for written files doesn't read; the
  // branch for the session's own tools looks at it.
  expect(session.check('mcp__session__transform_data', { outputFile: '.git' }).type).toBe('block');
});

// Windows paths must pass, yet a backslash before a quote still escapes it in the shell. In the
// third row `\"` keeps the string open, so `rm x` stands outside quotes and runs. Whoever took the
// backslash for part of a path would see the string end there and `rm x` hidden between single
// quotes.
it.each([
  [String.raw`cat C:\work\a.txt`, true],
  [String.raw`cat "C:\work\a.txt"`, true],
  [String.raw`echo "a\" '" ; rm x ; echo "' \"b"`, false],
  [String.raw`echo c:\' ; rm x ; echo c:\'`, false],
])('judges on Windows the line that runs: %s', (command, isAllowed) => {
  // Lets the rows be judged as on Windows on whatever machine runs the tests.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  expect(judge('Bash', { command }) === 'allow').toBe(isAllowed);
});

// Some services act on a GET and say so in the path, as in `/chat.postMessage`. The query doesn't
// count, nor does a verb in a file's or a repository's name, such as `create-react-app`. Case,
// `%2E` and endings like `.php` must not hide the verb.
it.each([
  ['/chat.postMessage?text=hi', true],
  ['conversations.history/../chat.delete', true],
  ['/chat%2EpostMessage/', true],
  ['/bot1:key/sendMessage', true],
  ['/SENDMESSAGE', true],
  ['/messages/send.php', true],
  ['/users/deleteUser.do;session=1.2', true],
  ['/conversations.history', false],
  ['/users.info', false],
  ['/getUpdates', false],
  ['/search?q=/send', false],
  ['/repos/acme/create-react-app', false],
  ['/repos/acme/app/contents/sendMessage.ts', false],
  ['/posts', false],
])('takes GET %s for a call that changes something: %s', (path, isAct) => {
  const call = { method: 'GET', path };
  expect(judge('api_acme', call) === 'allow').toBe(!isAct);
  session.setMode('ask');
  // Ask has to stop at the same calls as Explore, or such a GET would run without a question.
  expect(judge('api_acme', call) === 'allow').toBe(!isAct);
  session.setMode('safe');
  // The pattern "." fits any path that isn't empty, so the user's own rule outweighs the guess
  // from the name. The row with ".." stays refused even so.
  session.writeRules({ allowedApiEndpoints: [{ method: 'GET', path: '.' }] }, 'acme');
  expect(judge('api_acme', call) === 'allow').toBe(!path.includes('..'));
});

it("takes a server's word that a tool writes, and not that it reads", () => {
  const tool = (name: string, annotations?: object) => ({
    name,
    annotations,
    inputSchema: { type: 'object' as const },
  });
  // The marks contradict the names on purpose. `list_b` and `list_c` are said to write, `list_d`
  // says nothing while its neighbours do, and `kick_e` and `list_f_kick` claim to read although
  // their names don't bear it out.
  const marked = [
    tool('list_a', { readOnlyHint: true }),
    tool('list_b', { readOnlyHint: false }),
    tool('list_c', { destructiveHint: true, readOnlyHint: true }),
    tool('list_d'),
    tool('kick_e', { readOnlyHint: true }),
    tool('list_f_kick', { readOnlyHint: true }),
  ];
  const allowedOf = (tools: typeof marked) =>
    tools
      .filter((each) => {
        // The whole list goes along because silence is judged by the neighbours: an unmarked tool
        // is suspect only where other tools of the server carry marks.
        const call = { mayToolWrite: saysItWrites(each, tools) };
        return session.check(`mcp__acme__${each.name}`, {}, call).type === 'allow';
      })
      .map(({ name }) => name);
  expect(allowedOf(marked)).toEqual(['list_a']);
  // No tool here has a hint about reading or writing, a title being none, so the name alone
  // decides and `kick` is refused.
  expect(allowedOf([tool('list_a'), tool('list_b', { title: 'B' }), tool('kick')])).toEqual(['list_a', 'list_b']);
  session.writeRules({ allowedMcpPatterns: ['_b$'] }, 'acme');
  // The user's pattern outweighs the server's mark, so `list_b` passes although it is said to
  // write.
  expect(allowedOf(marked)).toEqual(['list_a', 'list_b']);
});

it("keeps a source's rule for an endpoint to that source", () => {
  session.writeRules({ allowedApiEndpoints: [{ method: 'POST', path: '^/graphql$' }] }, 'linear');
  const call = { method: 'POST', path: '/graphql' };
  // The source is named twice here, as the server and in the tool; a bare `api_linear` is covered
  // by such a rule too.
  expect(judge('mcp__linear__api_linear', call)).toBe('allow');
  expect(judge('mcp__acme__api_acme', call)).toContain('API POST /graphql is blocked');
  session.setMode('ask');
  // In Ask the same call leads to a question instead of a refusal.
  expect(judge('mcp__acme__api_acme', call)).toBe('prompt');
});
