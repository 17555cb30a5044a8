import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openRepositories } from './person-repositories.fixture.ts'

/** What agents most often run, in an order in which each finds what it needs. After the arrow: part of the answer. */
const EVERYDAY = `
git status → On branch main
git status --short
git log --oneline -5 → first
git diff
git branch --show-current → main
git remote -v → origin
git rev-parse --show-toplevel → code/work
git config user.name Bo
git config user.email bo@example.com
git config --get user.name → Bo
git checkout -b topic
echo b >> a.txt; git diff --stat → a.txt
git add a.txt
git diff --cached → +b
git commit -m "Add b" → Add b
git commit --amend --no-edit → Add b
git show --stat HEAD → a.txt
echo c >> a.txt; git commit -am "Add c" → Add c
git push -u origin topic → set up to track 'origin/topic'
git status -sb → topic...origin/topic
git fetch origin
git pull
git pull --rebase
git stash list
echo d >> a.txt; git stash → Saved working directory
git stash pop → Dropped
git restore a.txt
git checkout main → Switched to branch 'main'
git merge topic → Fast-forward
git branch -d topic → Deleted branch topic
git checkout topic → set up to track 'origin/topic'
git switch -c next
git mv a.txt b.txt
git rm -q --cached b.txt && git add -A
git reset --soft HEAD
git reset --hard → HEAD is now at
git rebase main → up to date
git cherry-pick --no-commit HEAD && git reset -q --hard
git revert --no-edit HEAD → Revert
git tag v1 && git tag -l → v1
git describe --tags → v1
git branch -m next later && git branch --list later → later
git branch -a → remotes/origin/topic
git blame a.txt → Ann
git ls-files → a.txt
git grep -n a → a.txt:1
git clean -fd
git worktree add ../beside -b beside && git worktree remove ../beside
git remote add second ../one && git fetch second → second/main
git remote set-head second main && git remote rename second third && git branch -r → third/HEAD -> third/main
git remote set-url third ../two && git remote remove third && git branch -r → origin/main
git reflog -3 → HEAD@{0}
git merge-base main topic
git sparse-checkout set docs && git sparse-checkout disable
git bisect start HEAD main~1 && git bisect reset
git init ../fresh → Initialized
git clone --branch main ../one ../copied → Cloning
git diff HEAD~1 > ../last.diff; git apply -R --check ../last.diff
git gc --quiet`

test('the git commands that agents use most work in the person’s repositories', async () => {
  const { code, disk, git, run } = await openRepositories(({ code, git }) => {
    mkdirSync(path.join(code, 'origin.git'))
    git(path.join(code, 'origin.git'), 'init', '-q', '--bare', '-b', 'main')
    git(path.join(code, 'one'), 'push', '-q', '../origin.git', 'HEAD:refs/heads/main')
    git(code, 'clone', '-q', 'origin.git', 'work')
  })
  const failed: unknown[] = []
  for (const line of EVERYDAY.trim().split('\n')) {
    const [command, answer = ''] = line.split(' → ')
    const { exitCode, stderr, stdout } = await run(`cd work; ${command}`)
    if (exitCode !== 0 || !`${stdout}${stderr}`.includes(answer) || /^(?:error|fatal|git):/m.test(stderr))
      failed.push({ line, exitCode, stdout, stderr })
  }
  expect(failed).toEqual([])
  expect(git(path.join(code, 'work'), 'status', '--short')).toBe('')
  expect(disk.read(path.join(code, 'work/.git/config'))).toContain('[branch "topic"]')
}, 120_000)

test.each(['rebase', 'merge'])(
  'after a conflict, `git %s --continue` says how it takes the message as it is',
  async (subcommand) => {
    const { code, git, run } = await openRepositories()
    const one = path.join(code, 'one')
    const change = (text: string) => `echo ${text} > a.txt; git commit -qam ${text}`
    for (const rebase of ['export GIT_EDITOR=:; git', 'git -c core.editor=true'])
      expect(await run(`cd two; ${rebase} rebase -i HEAD~1`)).toMatchObject({ exitCode: 0 })
    await run(`cd one; git checkout -qb side; ${change('theirs')}; git checkout -q main; ${change('ours')}; git ${subcommand} side`)
    const refused = await run(`cd one; echo both > a.txt; git add a.txt; GIT_EDITOR='touch started' git ${subcommand} --continue`)
    expect(refused.stderr).toContain('`GIT_EDITOR=true git rebase --continue`')
    expect(await run(`cd one; GIT_EDITOR=true git ${subcommand} --continue`)).toMatchObject({ exitCode: 0 })
    expect([git(one, 'status', '--short', '--branch'), git(one, 'show', 'HEAD:a.txt')]).toEqual(['## main', 'both'])
  },
  60_000,
)
