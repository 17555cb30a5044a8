/*
 * Builds a throwaway workspace for one test and points the global workspace config at it, so the
 * code under test reads the very stores that the test fills. Downloads and history share one
 * `browser` folder under the root, and the action log goes to the same root, so a test can search
 * that one folder for leftovers. It has to be awaited before a test records anything, makes a chat
 * or reads activity.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { onTestFinished } from 'vitest'
import type { DownloadRecord } from '../../../src/shared/browser/downloads.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { createDownloadList, getDownloadsStore } from '../../browser-session/downloads/download-list.ts'
import { openHistoryStore } from '../../browser-session/history/history-store.ts'
import { openActionLog } from './action-log.ts'
import { followSharing } from './sharing.ts'

/** Opens a workspace with every store that activity is read from. `downloads` ended at these times. */
export async function openActivity({ downloads = [] }: { downloads?: { at: number; path: string }[] } = {}) {
  const rootDir = newFolder()
  mkdirSync(workspaceLayout(rootDir).dataDir)
  await openWorkspace({ rootDir })
  const store = getDownloadsStore(path.join(rootDir, 'browser'))
  const ended = downloads.map(({ at, path: file }, index): DownloadRecord => {
    const size = { receivedBytes: 1, totalBytes: 1 }
    return {
      id: `${index}`,
      filename: path.basename(file),
      path: file,
      url: 'https://x.test/f?key=1',
      ...size,
      startedAt: at,
      endedAt: at,
      state: 'completed',
    }
  })
  // Written before the list is created, so the list is made over a store that already holds these
  // downloads.
  store.set('downloads', ended)
  const list = createDownloadList({ logger: silentLogger, store })
  const history = openHistoryStore(path.join(rootDir, 'browser'))
  const config: WorkspaceConfig = {
    ...getWorkspaceConfig(),
    userDataDir: rootDir,
    workspaceMachineDir: path.join(rootDir, 'machine'),
    downloads: list,
    openings: {
      personHistory: history.personHistory,
      removeOpenings: history.removeOpenings,
      // Visits and file opens are cleared by separate calls, so both get the same `since`.
      clear(since) {
        history.clear(since)
        history.clearFileOpens(since)
      },
    },
  }
  setWorkspaceConfig(config)
  // Follows the config just set, and stops when the test ends. `onTestFinished` needs a running
  // test, so this function can't be called from the top level of a file.
  onTestFinished(followSharing(config))
  return { history, list, log: openActionLog(rootDir), rootDir }
}
