/*
 * Runs one Python script in a chat's shell before and after the chat is granted the `gh` folder,
 * and expects first a failure that names the folder to ask for, then the file's text.
 */
import { expect, test } from 'vitest'
import { chat, CHAT, createChatDisk, grant, SESSION } from '../file-system/chat-disk.fixture.ts'
import { createChatShell } from '../worker/chat-shell.ts'

test('a program that signs in for the person finds its credentials in the chat’s settings, once the chat has been given it', async () => {
  const disk = createChatDisk()
  disk.write(disk.at('.config/gh/hosts.yml'), 'SIGNED IN')
  const read = async () => {
    // Each read asks for the layout again and creates its own shell, so the second starts after
    // the grant is set.
    const { exec } = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
    return exec(`python3 -c 'import os; print(open(os.environ["XDG_CONFIG_HOME"] + "/gh/hosts.yml").read())'`)
  }
  expect(await read()).toMatchObject({ exitCode: 1, stderr: expect.stringMatching(/Ask for "[^"]*\.config\/gh"/) })
  disk.set(chat({ grants: [grant(disk.at('.config/gh'))] }))
  expect(await read()).toMatchObject({ stdout: 'SIGNED IN\n' })
}, 30_000)
