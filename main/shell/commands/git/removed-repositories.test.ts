import { existsSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { openRepositories } from './person-repositories.fixture.ts'

test('a chat can remove the repositories that it has cloned or made, and nothing of the person’s', async () => {
  const { code, disk, git, run } = await openRepositories()
  const isThere = (...names: string[]) => existsSync(path.join(code, ...names))
  await run(
    'git -c protocol.file.allow=always clone -q --recurse-submodules two cloned; git init -q made; mkdir sorted; git init -q sorted/deep',
  )
  await run('git clone -q one template')
  // Each in a call of its own, as agents do.
  for (const [command, place] of [
    ['rm -rf cloned', 'cloned'],
    ['cd made && ls -la && cd .. && rm -r made && for i in 1 2; do echo $i; done', 'made'],
    ['rm -rf sorted', 'sorted'],
    ['rm -rf template/.git', 'template/.git'],
  ])
    expect([command, await run(command), isThere(place)]).toEqual([command, expect.objectContaining({ exitCode: 0, stderr: '' }), false])
  expect(isThere('template/a.txt')).toBe(true)

  // Where the computer has no `rm`, the interpreter's own is used.
  await run('git -c protocol.file.allow=always clone -q --recurse-submodules two cloned')
  await disk.run('rm -rf ~/code/cloned ~/code/one')
  expect([isThere('cloned'), isThere('one/.git/config')]).toEqual([false, true])

  // What is in the place of a removed one is the person's.
  git(code, 'init', '-q', 'made')
  await run('git init -q kept; mv two/.git/config x; rm -r kept/.git/config kept/.git/hooks; rm -rf one/.git made two')
  for (const place of ['kept/.git/config', 'kept/.git/hooks', 'one/.git/config', 'made/.git/config', 'two/.git/config'])
    expect([place, isThere(place)]).toEqual([place, true])
}, 60_000)
