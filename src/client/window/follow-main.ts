import { api } from '../common/base/bridge-api.ts'
import { captureException } from '../common/base/capture.ts'
import { askAgain } from '../common/base/rpc/ask-again.ts'
import { sharedQueryClient } from '../common/base/rpc/query-client.ts'
import { isStillAt } from '../common/files/live/file-writer.ts'
import { followMoved } from '../common/files/moved/follow-moved.ts'

/** Follows what the main process tells a window about the workspace and its files. */
export function followMain(): void {
  let followed = Promise.resolve()
  api?.onFileMoved((moved) => {
    followed = followed.then(async () => {
      if (!(await isStillAt(moved.from))) followMoved(moved)
    })
  })
  api?.onWorkspaceOpened(() => void askAgain(sharedQueryClient).catch(captureException))
}
