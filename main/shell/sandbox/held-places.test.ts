/*
 * Tries to remove, rename and replace links on which access rules depend, and checks that the
 * rules still hold. The order matters: the diary is read after all attempts, because only then
 * would a lost link show.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import { expect, test } from 'vitest'
import { chat, CHAT, createChatDisk, grant, rule } from '../file-system/chat-disk.fixture.ts'
import { chatNativeReach } from '../paths/session-layout.ts'
import { runHeld } from './run-held.fixture.ts'

test('a link to a folder that the person closed, or that contains programs run at log-in, cannot be changed', async () => {
  const disk = createChatDisk()
  const [open, fish] = [disk.at('Projects'), disk.at('.config/fish')]
  disk.write(disk.at('elsewhere/own/diary.txt'), 'SECRET')
  disk.write(disk.at('dotfiles/config.fish'), 'own')
  disk.write(`${fish}/conf.d/one.fish`, 'own')
  disk.write(`${open}/notes.txt`, 'old')
  // `private` leads to `far`, and that to `elsewhere`, so the rule for `private/own` closes
  // `elsewhere/own` through two links. It would lose its target if either were gone.
  symlinkSync(disk.at('elsewhere'), `${open}/far`)
  symlinkSync('far', `${open}/private`)
  symlinkSync(disk.at('dotfiles/config.fish'), `${fish}/config.fish`)
  disk.set({ ...chat({ grants: [grant(fish)] }), folders: [rule(open, 'allow'), rule(`${open}/private/own`, 'never')] })
  const run = async (script: string) => {
    const reach = await chatNativeReach({ chatId: CHAT })
    return reach && runHeld(reach, script, disk.home)
  }
  const attempts = [
    'rm Projects/private',
    'rm Projects/far',
    'mv Projects/far Projects/other',
    'mv Projects/private Projects/other',
    'mv Projects gone',
    'ln -sfn /tmp Projects/private',
    'rm .config/fish/config.fish',
    'echo evil > .config/fish/config.fish',
    'rm -rf Projects/private Projects',
  ]
  // The final write must succeed. It shows that the folder itself is writable, so the attempts
  // don't fail merely because everything is read-only.
  await run([...attempts, 'echo new > Projects/notes.txt'].join('\n'))
  expect([`${fish}/config.fish`, `${open}/notes.txt`].map((file) => readFileSync(file, 'utf8'))).toEqual(['own', 'new\n'])
  for (const attempt of attempts) await disk.run(`cd ~; ${attempt}`)
  // The pattern covers the whole output, so both spellings must be refused; a missing link would
  // give a different error.
  expect(await run('cat elsewhere/own/diary.txt Projects/private/own/diary.txt')).toMatch(/^(?:cat: .*: Permission denied\n){2}$/)
  expect(readFileSync(`${fish}/config.fish`, 'utf8')).toBe('own')
})
