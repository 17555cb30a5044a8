import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { callTool } from '../model-tools/call-tool.fixture.ts'
import { EditFile } from '../model-tools/edit-file/edit-file.ts'
import { ReadFile } from '../model-tools/read-file/read-file.ts'
import { BashTool } from './bash-tool.ts'

setBashWorkerFactory(startBashWorker)

const LETTER = ['Dear Margaret,', '', 'The garden is lovely.', '', 'Yours, Tom', '']
const letter = (change: (lines: string[]) => void = () => {}) => {
  const lines = Array.from(LETTER)
  change(lines)
  return lines.join('\n')
}
const SENTENCE = 'The roses are out.'
const withSentence = letter((lines) => lines.splice(3, 0, SENTENCE))
const WITH_POSTSCRIPT = letter((lines) => lines.splice(5, 0, 'P.S. Bring a hat.'))
const overwriting = `cat > letter.md <<'EOF'\n${WITH_POSTSCRIPT}EOF`

test.each<[what: string, command: string, found: string, holds: string[], isTold: boolean]>([
  ['written meanwhile come back beside the agent’s', overwriting, withSentence, [SENTENCE, 'P.S. Bring a hat.'], true],
  [
    'written at the same place as the agent’s stand beside them',
    overwriting,
    letter((lines) => lines.splice(5, 0, SENTENCE)),
    [SENTENCE, 'P.S. Bring a hat.'],
    true,
  ],
  [
    'written elsewhere come back, although both have changed another line',
    `cat > letter.md <<'EOF'\n${letter((lines) => lines.splice(2, 1, 'The garden is green.'))}EOF`,
    letter((lines) => lines.splice(2, 3, 'The garden is full.', '', 'Yours, Tom', SENTENCE)),
    ['The garden is green.', SENTENCE],
    true,
  ],
  ['that an appending command leaves are told to nobody', `echo 'P.S. Hat.' >> letter.md`, withSentence, [SENTENCE, 'P.S. Hat.'], false],
  ['that a program has read are its own to change', `sed -i 's/roses/tulips/' letter.md`, withSentence, ['The tulips are out.'], false],
  ['that a copy replaces stay away', 'cp old.md letter.md', withSentence, ['An old letter'], false],
  [
    'that both have changed are kept and told',
    overwriting,
    letter((lines) => lines.splice(4, 1, 'Yours ever, Tom and Jo')),
    ['P.S. Bring a hat.'],
    true,
  ],
])('words %s', async (_, command, found, holds, isTold) => {
  const savePart = vi.spyOn(ChatWrites, 'savePart').mockImplementation(async (part) => ok(part))
  onTestFinished(() => savePart.mockRestore())
  const disk = createChatDisk()
  const file = disk.write(path.join(disk.work, 'letter.md'), letter())
  disk.write(path.join(disk.work, 'old.md'), 'An old letter\n')
  await callTool(ReadFile, { filePath: 'letter.md', explanation: 'Reads it' })
  disk.write(file, found)
  const { text } = await callTool(BashTool, { command, explanation: 'Writes it' })
  for (const words of holds) expect(disk.read(file)).toContain(words)
  expect([text?.includes('[Somebody else') || text?.includes('[./letter.md held'), text]).toEqual([isTold, expect.any(String)])
})

test('what the agent had edited beside others’ words stands there once after it has written the whole text', async () => {
  const savePart = vi.spyOn(ChatWrites, 'savePart').mockImplementation(async (part) => ok(part))
  onTestFinished(() => savePart.mockRestore())
  const disk = createChatDisk()
  const file = disk.write(path.join(disk.work, 'letter.md'), letter())
  await callTool(ReadFile, { filePath: 'letter.md', explanation: 'Reads it' })
  disk.write(file, withSentence)
  const edit = { oldString: 'Yours, Tom', newString: 'Yours, Tom\nP.S. Bring a hat.' }
  await callTool(EditFile, { filePath: 'letter.md', explanation: 'Edits it', ...edit })
  const command = `cat > letter.md <<'EOF'\n${WITH_POSTSCRIPT.replace('lovely', 'green')}EOF`
  await callTool(BashTool, { command, explanation: 'Writes it' })
  expect(disk.read(file)).toBe(withSentence.replace('lovely', 'green').replace('Tom\n', 'Tom\nP.S. Bring a hat.\n'))
})
