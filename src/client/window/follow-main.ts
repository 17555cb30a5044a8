import { api } from '../common/base/bridge-api.ts'
import { captureException } from '../common/base/capture.ts'
import { askAgain } from '../common/base/rpc/ask-again.ts'
import { sharedQueryClient } from '../common/base/rpc/query-client.ts'
import { followMoved } from '../common/files/moved/follow-moved.ts'

/** Follows what the main process tells a window about the workspace and its files. */
export function followMain(): void {
  // At once: tabs get their new addresses right after, and what is open must know them by then to stay open.
  api?.onFileMoved(followMoved)
  api?.onWorkspaceOpened(() => void askAgain(sharedQueryClient).catch(captureException))
}
