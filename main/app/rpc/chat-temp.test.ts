/*
 * Writes a file to `/tmp` in each way a chat has, then reads it back in each way and under both
 * names of the folder. The shell, a Python program, the file tool, a page address, a link and a
 * handed-over copy each find the path by themselves, so the test fails as soon as one of them
 * looks elsewhere.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import { resolvePlaces } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import { expect, test } from 'vitest'
import { rewriteNavigationArgToFileUrl } from '../../agent-browser/command/file-addresses.ts'
import { readableFile } from '../../agent-tools/capabilities/readable-file.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { toolFs } from '../../shell/file-system/tool-fs.ts'
import { createChatShell } from '../../shell/worker/chat-shell.ts'
import { chatPathServices } from './chat-paths.ts'

async function openChat() {
  const disk = createChatDisk()
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: undefined }))
  const run = async (command: string) => {
    // Each command gets a new shell, so text can pass from one to the next only through the disk.
    const shell = await createChatShell({ chatId: CHAT, sessionId: SESSION, layout: await disk.layout() })
    const { stderr, stdout } = await shell.exec(command)
    // Errors are part of the result, so a failed read shows its reason in the comparison.
    return stdout + stderr
  }
  return { disk, run }
}

test('/tmp is the same folder for everybody who reads and writes there', async () => {
  const { disk, run } = await openChat()
  const layout = await disk.layout()
  const { fs } = await toolFs(layout)
  // The quotes from `JSON.stringify` hold the code together as one shell argument, so the code
  // itself uses single quotes.
  const program = (code: string) => run(`python3 -c ${JSON.stringify(code)}`)
  const writers: Record<string, (file: string, text: string) => Promise<unknown>> = {
    shell: (file, text) => run(`echo -n ${text} > ${file}`),
    program: (file, text) => program(`open('${file}', 'w').write('${text}')`),
    'file tool': (file, text) => fs.writeFile(file, text),
  }
  const readers: Record<string, (file: string) => Promise<string>> = {
    shell: (file) => run(`cat ${file}`),
    program: (file) => program(`print(open('${file}').read(), end='')`),
    'file tool': (file) => fs.readFile(file),
    async page(file) {
      const opened = rewriteNavigationArgToFileUrl(['open', file], layout, { cwd: disk.work, fs })
      return 'args' in opened ? readFileSync(hostPathOfFileUrl(opened.args[1] ?? '') ?? '', 'utf8') : opened.error
    },
    async link(file) {
      const found = await resolvePlaces({ chatId: CHAT, filePaths: [file] }, chatPathServices())
      return readFileSync(found.get(file)?.here ?? '', 'utf8')
    },
    'handed over': async (file) => readFileSync(await readableFile(file, { folder: path.join(disk.root, 'copies'), layout }), 'utf8'),
  }
  for (const [writer, write] of Object.entries(writers)) {
    // "file tool" becomes `file-tool`, because the shell gets the text and the file name unquoted.
    const text = writer.replace(' ', '-')
    await write(`/tmp/${text}`, text)
    // Three writers, six readers and two names make 36 comparisons.
    for (const [reader, read] of Object.entries(readers))
      for (const name of ['/tmp', '/var/tmp'])
        expect([writer, reader, name, await read(`${name}/${text}`).catch(String)]).toEqual([writer, reader, name, text])
  }
})
