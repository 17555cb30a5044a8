import { writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { startSaving } from '../base/files/saving-program.fixture.ts'
import { readCopy } from './keep-version.ts'
import { restoreFileVersion } from './restore.ts'
import { openPrograms } from './undo/programs.fixture.ts'
import { versionRecords } from './version-records.ts'

test('what another program saves while versions are restored stays in the file or becomes a version', async () => {
  const programs = await openPrograms()
  const { chatId } = programs.turns
  try {
    const names = Array.from({ length: 12 }, (_, index) => `letter ${index}.md`)
    for (const name of names) writeFileSync(programs.at(name), 'Dear Ann,\n')
    await programs.turn((program) => names.forEach((name) => program.write(name, 'Dear Mr Smith,\n')))
    const found = (await versionRecords(chatId)).filter(({ kind }) => kind === 'original')
    const program = startSaving(names.map(programs.at), 1000)
    let restored = 0
    for (let next = 0; program.isSaving(); next++) {
      const { copy = '', file } = found[next % found.length]
      await restoreFileVersion({ chatId, copy, file })
      restored++
    }
    const versions = (await versionRecords(chatId)).flatMap(({ copy, hash }) => {
      const kept = copy === undefined ? undefined : readCopy({ copy, hash })
      return kept ? [Buffer.from(kept).toString('utf8')] : []
    })
    expect(program.vanished(versions)).toEqual([])
    expect(restored).toBeGreaterThan(10)
  } finally {
    await programs.close()
  }
})
