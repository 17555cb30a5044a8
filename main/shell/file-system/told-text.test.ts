/*
 * Checks on a real disk what text agents are told of a file, through the waiting and the immediate
 * reader alike. Undefined stands for nothing to tell, while a pipe makes both throw.
 */
import { execFileSync } from 'node:child_process'
import { renameSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createChatDisk } from './chat-disk.fixture.ts'
import { toldText, toldTextNow } from './told-text.ts'

/**
 * Holds both readers to one answer, so each check made through it covers the two. A rejection from
 * the first ends it before the second runs.
 */
async function told(file: string) {
  const soon = await toldText(file)
  expect(toldTextNow(file)).toBe(soon)
  return soon
}

test('agents are told what is in the workspace, but for the target of a link only what their tools can read', async () => {
  const disk = createChatDisk()
  const file = disk.at('Tesselwick/AGENTS.md')
  expect(await told(file)).toBeUndefined()
  disk.write(file, 'Be brief.')
  // The second argument caps the length: 2 leaves the first two characters.
  expect([await told(file), await toldText(file, 2)]).toEqual(['Be brief.', 'Be'])
  // Each place is paired with the text expected through a link to it; undefined means the link's
  // target is withheld, even inside the workspace.
  const places: [string, string | undefined][] = [
    [disk.write(disk.at('dotfiles/AGENTS.md'), 'Mine'), 'Mine'],
    [disk.write(disk.at('.ssh/id'), 'KEY'), undefined],
    [disk.write(disk.at('Documents/diary.md'), 'DIARY'), undefined],
    [disk.write(path.join(disk.machineDir, 'keys/one'), 'KEY'), undefined],
    [disk.write(disk.at('Tesselwick/.tesselwick/devices/one'), 'RECORD'), undefined],
  ]
  for (const [index, [place, text]] of places.entries()) {
    const link = disk.at('Tesselwick', `link ${index}.md`)
    symlinkSync(place, link)
    // The place is compared too, so that a failure shows which target it was.
    expect([place, await told(link)]).toEqual([place, text])
  }
})

test('a folder that became a link, or a pipe in place of the file, returns nothing and blocks nobody', async () => {
  const disk = createChatDisk()
  disk.write(disk.at('Documents/AGENTS.md'), 'PRIVATE')
  const folder = path.dirname(disk.write(disk.at('Tesselwick/Projects/Trip/AGENTS.md'), 'Own'))
  renameSync(folder, `${folder} before`)
  // The path stays the same but now leads to Documents, whose file has the same name.
  symlinkSync(disk.at('Documents'), folder)
  expect(await told(path.join(folder, 'AGENTS.md'))).toBeUndefined()
  const pipe = path.join(`${folder} before`, 'pipe.md')
  execFileSync('mkfifo', [pipe])
  // Opening a pipe that has no writer would normally wait forever, so an error must come instead.
  await expect(toldText(pipe)).rejects.toThrow('EISDIR')
  expect(() => toldTextNow(pipe)).toThrow('EISDIR')
})
