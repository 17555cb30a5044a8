import { nameOf } from '../../../../shared/host-path.ts'
import { isTypingTarget } from '../../../lib/is-typing-target.ts'
import { carryCaret, isWritingIn, noteMovedFolder } from '../../../lib/live-files/moved-files.ts'
import { flushOpenFile } from '../../../lib/live-files/open-editors.ts'
import { listingPathIn, type FilesIntent } from '../../../routes/_app/files/steps.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { tellLostWords } from '../../document-viewers/states/tell-lost-words.ts'
import { pathParent } from '../../file-system/model/listing-index.ts'
import { holdTyping } from '../../window/keyboard-home/hold-typing.ts'
import { rootHostPathOf } from '../host-paths.ts'

const tellLeft = (words: string) =>
  tellLostWords('Some of your text wasn’t added', 'The folder was renamed, and the file took too long to reopen.', words)

type Way = { go: (intent: FilesIntent) => void; root: string }

/**
 * Finds a folder that has disappeared from its path. If it was only renamed, the tab follows it and keeps unsaved text in open files.
 * Returns whether the folder was found.
 */
export async function followRenamedFolder(hostPath: string, { go, root }: Way): Promise<boolean> {
  const moved = await rpcClient.files.renamedFolder.call({ path: hostPath }).catch(() => null)
  if (!moved) return false
  noteMovedFolder(moved)
  // From here on, the old editor gets no more letters: what it hasn't saved when it closes, the new one wouldn't read.
  if (isWritingIn(moved)) holdTyping({ isFor: isTypingTarget, isPatient: true, onLeft: tellLeft })
  await flushOpenFile(moved.from)
  carryCaret(moved)
  const rootPath = rootHostPathOf(root)
  const row = rootPath === undefined ? undefined : listingPathIn(rootPath, moved.from)
  // If the renamed folder is the root of the listing or above it, it has no row.
  const [from, to] = row ? [`${row}/`, `${pathParent(row) + nameOf(moved.to)}/`] : ['/', '/']
  go({ type: 'rename', from, to, host: moved })
  return true
}
