/*
 * Replays the lines of an ordinary hour through one session's permission check and counts those
 * that bring up a question. Each question is answered by rememberApproval before the next line is
 * checked, so what was allowed for an earlier line can spare a later one its question, and the
 * order of the lines matters. The project's files are put on the disk first, since the check may
 * look at what a line names.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { rememberApproval } from './remember-approval.ts';

/** An hour of an agent's work on a web service with a Python part, as agents write their lines. */
const HOUR = String.raw`
ls -la
git status
git log --oneline -10
cat package.json
find . -name "*.test.ts" -not -path "*/node_modules/*" | head -20
npm ci
npm install zod@3 --save
npm run build 2>&1 | tail -30
npm test
npm test -- --grep "parses a date"
npx tsc --noEmit
npx tsc --noEmit -p packages/api/tsconfig.json
npx eslint src --ext .ts --fix
npx prettier --write "src/**/*.ts"
npx vitest run src/date.test.ts -t "leap years"
cd packages/api && npm test
cd packages/api && npm run build
npm --prefix packages/api test
npm run lint -- --max-warnings 0
node scripts/migrate.js
node scripts/migrate.js --dry-run --env=development
NODE_ENV=test node scripts/seed.js
node --test test/
npm test -- --test-name-pattern="login"
timeout 60 npm test
mkdir -p src/routes/orders
touch src/routes/orders/index.ts
Write src/routes/orders/index.ts
Write src/routes/orders/index.test.ts
Edit src/server.ts
Edit package.json
Write docs/orders.md
Edit .gitignore
Write .env.example
sed -i 's/port: 3000/port: 8080/' config/default.json
sed -i 's|http://localhost|https://shop.example|g' src/config.ts
sed -i '/DEBUG/d' src/server.ts
sed -n '1,40p' src/server.ts
git diff
git add -A
git commit -m "Add orders; tidy the routes"
git add src/routes package.json
git commit -m "fix(orders): don't fail without a date" -m "The date is optional."
git commit --amend --no-edit
git switch -c feature/orders
git fetch origin
git pull --rebase
git merge origin/main
git stash
git stash pop
git tag v1.2.0
git tag -a v1.2.1 -m "Orders with dates"
git restore --staged package.json
git checkout -- src/server.ts
git cherry-pick abc1234
git push origin feature/orders
git worktree add ../shop-hotfix main
cd ../shop-hotfix && npm ci
cd ../shop-hotfix && npm test
git -C ../shop-hotfix commit -am "Hotfix"
git worktree remove ../shop-hotfix
curl -s http://localhost:8080/health
curl -s http://localhost:8080/orders | jq '.[0]'
curl -X POST http://localhost:8080/orders -H 'Content-Type: application/json' -d '{"id":1}'
python3 -m venv .venv
source .venv/bin/activate && pip install -r requirements.txt
.venv/bin/pip install requests==2.31
.venv/bin/python -m pytest
.venv/bin/python -m pytest -x -q tests/test_orders.py
.venv/bin/python -m pytest -k "orders and not slow" tests
python3 scripts/report.py
python3 scripts/report.py --input reports/in.csv --output reports/out.csv
python3 scripts/report.py --since 2026-01-01 > /dev/null
python3 -c "import json; print(json.load(open('package.json'))['version'])"
python3 -m json.tool package.json
python3 -m http.server 8000 --directory dist
pytest tests/test_orders.py::test_date -vv
ruff check --fix .
black src tests
make
make build
make test
make -j4 release
make -C packages/native
make CC=clang OPT=-O2 native
make clean
docker compose up -d
docker compose logs api --tail 50
docker compose exec api npm test
docker build -t shop:dev .
tee notes.txt < /dev/null
cp .env.example .env
mv src/old.ts src/new.ts
rm -r dist
chmod +x scripts/deploy.sh
./scripts/check.sh
./scripts/check.sh --fast
go build ./...
go test ./... -run TestOrders
cargo build --release
cargo test orders
npx playwright test --project=chromium
node -e "console.log(require('./package.json').version)"
npm run dev -- --port 8081 > /tmp/dev.log
node scripts/export.js --out /tmp/export.json
npm pack --pack-destination /tmp
git diff main...HEAD --stat
gh pr create --title "Add orders" --body "Orders with dates; closes #12"
gh pr view 12
gh pr checks
npm version patch -m "Release %s"
npm outdated
npm audit fix
`;

/**
 * The names are parted by single spaces, as the loop below splits at each one. The mapped names
 * bring their own leading space and are joined with nothing between them: "reports/in.csv
 * node_modules/.bin/tsc node_modules/.bin/eslint". A double space would give an empty name, which
 * stands for the project folder itself and can't be written as a file.
 */
const FILES =
  'package.json src/server.ts src/config.ts src/date.test.ts config/default.json scripts/migrate.js requirements.txt Makefile tests/test_orders.py packages/api/tsconfig.json packages/native/Makefile test/a.js ../shop-hotfix/package.json reports/in.csv' +
  ['tsc', 'eslint', 'prettier', 'vitest', 'playwright'].map((name) => ` node_modules/.bin/${name}`).join('');

it('asks hardly more than once about each program of an ordinary hour', () => {
  // Takes the place of the PATH of whoever runs the test, so that program folders of their own
  // can't sway the count.
  vi.stubEnv('PATH', '/usr/local/bin:/usr/bin:/bin');
  const session = makeSessionFixture();
  const project = join(homedir(), 'projects/shop');
  onTestFinished(() => {
    session.dispose();
    rmSync(join(homedir(), 'projects'), { recursive: true });
  });
  for (const file of FILES.split(' ')) {
    // The ".." takes the file's name off again: "src/server.ts" needs "projects/shop/src", and
    // "../shop-hotfix/package.json" needs "projects/shop-hotfix" beside the project. Many files
    // share a folder, and with "recursive" one that is already there is no error.
    mkdirSync(join(project, file, '..'), { recursive: true });
    writeFileSync(join(project, file), '');
  }
  session.permissionManager.updateWorkingDirectory(project);
  session.setMode('ask');
  const asked: string[] = [];
  // The text begins and ends with a line break. Without the trim an empty command would be checked
  // at both ends.
  for (const line of HOUR.trim().split('\n')) {
    // Lines such as "Edit src/server.ts" stand for a call of that file tool, with the path made
    // absolute below the project. Any other line is a shell command as a whole.
    const file = /^(Write|Edit) (.*)/.exec(line);
    const toolName = file?.[1] ?? 'Bash';
    const input = file ? { file_path: join(project, file[2]!) } : { command: line };
    // Each line starts in the project again. The "cd" in "cd packages/api && npm test" holds for
    // its own line only, which is why later lines repeat it.
    const place = { workingDirectory: project, shellFolder: project };
    const result = session.check(toolName, input, place);
    // Whatever is not a prompt counts as no question and leaves nothing to remember.
    if (result.type !== 'prompt') continue;
    // Keeps the line itself and not just a number, so that a failure can show which ones asked. A
    // line that asks twice is counted twice.
    asked.push(line);
    // The user presses "Always allow" wherever it is offered.
    rememberApproval(session.permissionManager, { ...result, type: result.promptType, toolName });
  }
  // At most 39 questions pass. Some room is needed, as isRiskyGit is true for "git push origin
  // feature/orders" however often git was allowed: "push" is not among its daily actions. It is
  // false for "git restore --staged package.json".
  expect(asked.length, asked.join('\n')).toBeLessThan(40);
});
