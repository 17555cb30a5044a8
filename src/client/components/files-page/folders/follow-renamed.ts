import { nameOf } from '../../../../shared/host-path.ts'
import { isTypingTarget } from '../../../lib/is-typing-target.ts'
import { carryCaret, noteMovedFolder } from '../../../lib/live-files/moved-files.ts'
import { flushOpenFile } from '../../../lib/live-files/open-editors.ts'
import { listingPathIn, type FilesIntent } from '../../../routes/_app/files/steps.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { pathParent } from '../../file-system/model/listing-index.ts'
import { holdTyping } from '../../window/keyboard-home/hold-typing.ts'
import { rootHostPathOf } from '../host-paths.ts'

/** How long to hold back typing while the editor is mounted again at the new path. */
const EDITOR_COMES_MS = 3000

type Way = { go: (intent: FilesIntent) => void; root: string }

/**
 * Finds a folder that has disappeared from its path. If it was only renamed, the tab follows it and keeps unsaved text in open files.
 * Returns whether the folder was found.
 */
export async function followRenamedFolder(hostPath: string, { go, root }: Way): Promise<boolean> {
  const moved = await rpcClient.files.renamedFolder.call({ path: hostPath }).catch(() => null)
  if (!moved) return false
  noteMovedFolder(moved)
  await flushOpenFile(moved.from)
  if (carryCaret(moved)) holdTyping({ isFor: isTypingTarget, isPatient: true, withinMs: EDITOR_COMES_MS })
  const rootPath = rootHostPathOf(root)
  const row = rootPath === undefined ? undefined : listingPathIn(rootPath, moved.from)
  // If the renamed folder is the root of the listing or above it, it has no row.
  const [from, to] = row ? [`${row}/`, `${pathParent(row) + nameOf(moved.to)}/`] : ['/', '/']
  go({ type: 'rename', from, to, host: moved })
  return true
}
