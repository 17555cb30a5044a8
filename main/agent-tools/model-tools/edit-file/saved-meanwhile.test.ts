/*
 * Edits twelve files through the tool while another program keeps saving them, then checks that
 * none of its saves has vanished.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { startSaving } from '../../../base/files/saving-program.fixture.ts'
import { createChatDisk } from '../../../shell/file-system/chat-disk.fixture.ts'
import { callTool } from '../call-tool.fixture.ts'
import { EditFile } from './edit-file.ts'

test('no save of another program is lost while the agent edits the same texts', async () => {
  const disk = createChatDisk()
  const files = Array.from({ length: 12 }, (_, index) => disk.write(path.join(disk.work, `letter ${index}.md`), 'Round 0.\n\nDear Ann,\n'))
  const program = startSaving(files, 1000)
  let edits = 0
  const edit = async (filePath: string) => {
    while (program.isSaving()) {
      // Reads the current number anew for each edit, because the last successful edit has changed
      // the text to look for.
      const [oldString = 'Round'] = /Round \d+\./.exec(disk.read(filePath)) ?? []
      if ('output' in (await callTool(EditFile, { filePath, oldString, newString: `Round ${edits + 1}.` }))) edits++
    }
  }
  await Promise.all(files.map(edit))
  expect(program.vanished()).toEqual([])
  // Without edits that succeed, the check above would pass without testing anything.
  expect(edits).toBeGreaterThan(10)
})
