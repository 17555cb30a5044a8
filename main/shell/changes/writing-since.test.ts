import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { idCreatedAt } from '@tesselwick/workspace/lib/ids/mint.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { expect, onTestFinished, test } from 'vitest'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { beginJournal, endJournal, noteChange } from './journal.ts'
import { writingSince } from './writing-since.ts'

test('a file that the person has saved after an agent’s program is no longer that program’s until it writes there again', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'tesselwick-writing-'))
  setWorkspaceConfig({ workspaceMachineDir: folder } as WorkspaceConfig)
  const [sessionId, call, file] = [StoreId.newSessionId(), StoreId.newPartId(), '/home/ada/list.csv']
  const journal = beginJournal({ sessionId } as OfSession)
  onTestFinished(() => {
    endJournal(sessionId)
    setWorkspaceConfig(undefined)
    rmSync(folder, { recursive: true })
  })
  noteChange(journal, call, { made: file, isFile: true })
  expect(await writingSince(file)).toBe(idCreatedAt(call))
  noteChange(journal, 'others', { others: file, since: Date.now() })
  expect(await writingSince(file)).toBeUndefined()
  noteChange(journal, call, { left: file, id: '1', size: 1, written: 1 })
  expect(await writingSince(file)).toBe(idCreatedAt(call))
})
