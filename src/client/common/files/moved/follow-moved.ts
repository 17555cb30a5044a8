import { movedFilesAddress } from '../../../../shared/files-addresses.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { carryCaret, isWritingIn, pathAfter, tellMoved, type Moved } from '../live/moved-files.ts'
import { readdressRouter } from '../../tabs/routers/create-tab-router.ts'
import { tellLostWords } from '../tell-lost-words.ts'
import { getTabRouters } from '../../tabs/app-tabs/strip-routers.ts'
import { holdTyping } from '@tesselwick/desktop/page/hold-typing.ts'
import { groupTabRouters } from '../../tabs/routers/group-routers.ts'

const tellLeft = (words: string) =>
  tellLostWords('Some of your text wasn’t added', 'The file was moved, and took too long to reopen.', words)

/**
 * Lets everything that this window shows of a moved file or folder follow it. Editors save what they still have to the new place, while their
 * tabs open the file there, with the caret where it was.
 */
export function followMoved(moved: Moved): void {
  tellMoved(moved)
  carryCaret(moved)
  const wasWriting = isWritingIn(moved)
  const where = (path: string) => pathAfter(moved, path) ?? path
  const routers = [...getTabRouters().values(), ...groupTabRouters()]
  const isReopened = routers.filter((router) => readdressRouter(router, (href) => movedFilesAddress(href, where))).length > 0
  // The old editor gets no more letters, since it is about to close.
  if (wasWriting && isReopened) holdTyping({ isFor: isTypingTarget, isPatient: true, onLeft: tellLeft })
}
