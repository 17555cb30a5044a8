import { existsSync, mkdirSync, readdirSync } from 'node:fs'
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

test('`rm`, `mv` and `find` leave a repository of the person’s whole, and say why', async () => {
  const { code, run } = await openRepositories(({ code, git }) => {
    for (const name of ['r1', 'r10', 'r7']) git(code, 'clone', '-q', 'one', `old/${name}`)
    for (const name of ['archive', 'old/r11']) mkdirSync(path.join(code, name))
  })
  const filesNow = () => new Set(readdirSync(code, { encoding: 'utf8', recursive: true }))
  const before = filesNow()
  for (const [command, name] of [
    ['rm -rf old/r7', 'r7'],
    ['ls && rm -rf old/r7 && ls', 'r7'],
    ['cd old; for count in 7; do rm -r r$count; done', 'r7'],
    ['mv old/r1* archive/', 'r1'],
    ['ls >/dev/null; mv old archive', 'r1'],
    ['mv -t archive old/r7', 'r7'],
    ['mv old/r7 --target-directory archive', 'r7'],
    ['find old/r7 -mindepth 1 -delete', 'r7'],
    ['ls | wc -l; x=old/r7; rm -r "$x"', 'r7'],
    ['for each in old/r7*; do ls "$each" | wc -l; rm -r "$each"; done', 'r7'],
  ])
    expect([command, await run(command)]).toMatchObject([
      command,
      { exitCode: 1, stderr: expect.stringMatching(`^[^\n]+/old/${name}0? is a git repository that only the person can[^\n]+\n$`) },
    ])
  expect(filesNow()).toEqual(before)
  expect(await run('mv old/r1/a.txt old/r7/b.txt; rm -r old/r11; mv -t old archive; find old -name b.txt -delete')).toMatchObject({
    exitCode: 0,
    stderr: '',
  })
})
