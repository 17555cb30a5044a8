/*
 * Runs real `rm` and `mv` commands in a chat's shell and reads from the journal what was noted
 * about them. `openFolder` gives each test a folder, a way to fill it, a `run` that ties the shell
 * to a call with a journal, and `noted`, which turns the journal into short lines. The commands
 * are started by bash, xargs or Python, because the notes have to come from the programs
 * themselves and not from the shell's own commands.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { withinCall } from '../../base/turns/call-context.ts'
import { changesIn } from '../changes/journal.ts'
import { CHAT, createChatDisk, SESSION } from '../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../worker/chat-shell.ts'

// On a system that doesn't report what programs change.

function openFolder() {
  const disk = createChatDisk()
  const folder = disk.at('Tesselwick/Files')
  mkdirSync(folder, { recursive: true })
  // `isReported: false` switches the notes on; with `true`, `openProgramNotes` would return
  // nothing.
  const changes = { journal: 'ses_1-a', call: 'prt_1', isReported: false }
  const run = (command: string) =>
    withinCall({ changes }, async () => {
      // The shell is created inside the call, so that it finds the journal in the call's context.
      const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
      return shell.exec(`cd '${folder}' && ${command}`)
    })
  // A move reads `from > to`. A removal reads `- name (content)`, with the content taken from the
  // kept copy; a folder has no copy and so no brackets.
  const noted = async () =>
    (await changesIn('ses_1-a')).changes.flatMap((change) => {
      if ('moved' in change) return [`${path.relative(folder, change.moved)} > ${path.relative(folder, change.to)}`]
      if (!('removed' in change)) return []
      const text = change.original.copy === undefined ? '' : ` (${readFileSync(change.original.copy, 'utf8')})`
      return [`- ${path.relative(folder, change.removed)}${text}`]
    })
  // Every file contains its own name, so a kept copy shows which file it came from.
  const write = (...names: string[]) => names.forEach((name) => disk.write(path.join(folder, name), name))
  return { disk, folder, noted, run, write }
}

test.each([
  ['a script of bash', `bash -c 'for each in Photos a*; do rm -rf -- "$each"; done'`],
  ['xargs', `printf '%s\\0' Photos a* | xargs -0 rm -r`],
  ['Python', `python3 -c "import glob, subprocess; subprocess.run(['rm', '-r', 'Photos', *glob.glob('a*')])"`],
])('what %s removes is kept', async (_, command) => {
  const { folder, noted, run, write } = openFolder()
  // The space, the quotes and `%41` test the way of the name to the app: decoded once too often,
  // `%41` would become `A`.
  write('Photos/one.jpg', 'Photos/more/two.jpg', 'a "b" %41.txt')
  expect(await run(command)).toMatchObject({ exitCode: 0, stderr: '' })
  expect(readdirSync(folder)).toEqual([])
  expect((await noted()).toSorted()).toEqual(
    ['Photos/one.jpg', 'Photos/more/two.jpg', 'a "b" %41.txt']
      .map((name) => `- ${name} (${name})`)
      .concat('- Photos', '- Photos/more')
      .toSorted(),
  )
})

test('what mv moves and replaces is noted where the system finds it', async () => {
  const { disk, folder, noted, run, write } = openFolder()
  write('a', 'b', 'c', 'd', 'out/a', 'out/b', 'inner/real/x', 'inner/e')
  // From inside `link`, `..` is `inner` for the system, while the path as text would lead to
  // `folder`.
  symlinkSync(path.join(folder, 'inner/real'), path.join(folder, 'link'))
  expect(
    await run(`bash -c 'mv a out; mv -n b out; mv -t out -- c; cd link; mv ../e ../f; mv missing ../g; mv /etc/passwd ../f'`),
  ).toMatchObject({
    exitCode: 1,
  })
  // `mv a out` replaces `out/a`, so that file is kept before the move is noted. `-n` replaces
  // nothing and isn't noted, `missing` doesn't exist, and the refused move of `/etc/passwd` must
  // not list `inner/f` as replaced.
  expect(await noted()).toEqual(['- out/a (out/a)', 'a > out/a', 'c > out/c', 'inner/e > inner/f'])
  expect([disk.read(path.join(folder, 'out/a')), disk.read(path.join(folder, 'out/b'))]).toEqual(['a', 'out/b'])
})

test('in a folder that is gone, rm finds nothing of the folder in which the app runs', async () => {
  const { noted, run } = openFolder()
  // bash removes the folder it stands in, so `package.json` has no folder left to be resolved
  // against. It must not fall back to the app's own, which has a file of that name.
  await run(`mkdir gone && cd gone && bash -c 'rmdir ../gone; rm -f package.json'`)
  expect([(await noted()).filter((each) => each.includes('package.json')), existsSync('package.json')]).toEqual([[], true])
})
