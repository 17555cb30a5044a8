/*
 * Keeps the state of a folder change and makes the RPC calls behind it. Opening goes from `rest`
 * through an optional `origin` question to `open`, moving through an optional `make` question to
 * `move`, and a confirmation leads to `restarting`. A reply of `relaunching` leaves that state
 * standing; other replies and errors return to `rest` with a message, so the person can try again.
 */
import { useState } from 'react'
import { nameOf } from '../../../../shared/host-path.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { refusalToast, STAYED_OPEN } from '../../setup/destination/destination-words.ts'
import { showRefusal } from '../../setup/destination/show-refusal.ts'
import { destinationStep, type Destination } from '../../setup/folder-flow.ts'
import { toast } from '../../../kit/ui/toast/index.ts'

/** The question before the app restarts, or the notice that it is restarting. */
export type FolderChange =
  | { kind: 'rest' | 'restarting' }
  | { kind: 'open'; isMoved?: boolean; path: string }
  /** The chosen folder may be a known workspace, moved there, or a copy of it. */
  | { kind: 'origin'; name: string; path: string }
  /** The chosen folder contains other files. The person decides whether to create a Tesselwick folder in it. */
  | { kind: 'make'; folder: Destination; itself: Destination }
  | { kind: 'move'; destination: Destination }

const REST: FolderChange = { kind: 'rest' }
const notAFolderOfOurs = (path: string) =>
  toast.error(`“${nameOf(path)}” isn’t a Tesselwick folder`, { description: 'Choose the folder that has your chats in it.' })
const holdsAnother = (path: string) =>
  toast.info(`“${nameOf(path)}” already is a Tesselwick folder`, { description: 'Open it, or choose another place for yours.' })

/** Opens another Tesselwick folder, or moves the current one. Both restart the app. */
export function useFolderChange({ current, suggested }: { current?: string; suggested?: string }) {
  const [change, setChange] = useState(REST)
  const rest = () => setChange(REST)
  // Undefined when the picker returns nothing; the callers then stop without a message.
  const pick = async (buttonLabel: string, message: string) =>
    (await rpcClient.utils.showFolderPicker.call({ buttonLabel, message, startingAt: suggested }))?.path
  // Catches errors from the picker as well as from the RPC calls. Going back to rest matters most
  // after `restarting`, where the buttons would otherwise stay hidden.
  const failing = async (title: string, work: () => Promise<void>) => {
    try {
      // Without this `await`, a rejected promise would get past the `catch`.
      await work()
    } catch (cause) {
      toast.error(title, { cause, description: reasonOf(cause) || undefined })
      rest()
    }
  }

  const pickToOpen = () =>
    failing('Tesselwick couldn’t check that folder', async () => {
      const path = await pick('Open', 'Choose a Tesselwick folder to open.')
      if (path === undefined) return
      const verdict = await rpcClient.workspaces.checkFolder.call({ path })
      // Where the folder may have been moved, the person must first say whether it was. Otherwise
      // `isMoved` stays undefined. A refusal as `missing` gets the same message as a folder that
      // isn't a workspace.
      if (verdict.kind === 'workspace')
        setChange(verdict.mayBeMoved ? { kind: 'origin', name: verdict.name, path } : { kind: 'open', path })
      else if (verdict.kind === 'refused' && verdict.reason !== 'missing') showRefusal({ current, path, reason: verdict.reason })
      else notAFolderOfOurs(path)
    })

  const askToOpen = (path: string, isMoved: boolean) => setChange({ kind: 'open', isMoved, path })

  const open = ({ isMoved, path }: { isMoved?: boolean; path: string }) =>
    failing('Tesselwick couldn’t open that folder', async () => {
      // Set before the call, so the question closes and the buttons are gone while the reply is
      // awaited.
      setChange({ kind: 'restarting' })
      const answer = await rpcClient.workspaces.open.call({ isMoved, path })
      // Returns without `rest()`, so the notice stays until the app goes down.
      if (answer.outcome === 'relaunching') return
      rest()
      if (answer.outcome === 'refused')
        toast.error('Tesselwick can’t open that folder', { description: refusalToast({ path, reason: answer.reason }).description })
      else if (answer.outcome === 'unsupported') toast.info('Quit Tesselwick and open it again to switch to that folder.')
      else if (answer.outcome === 'canceled') toast.info('Your folder wasn’t opened', { description: STAYED_OPEN })
      else notAFolderOfOurs(path)
    })

  const pickToMove = () =>
    failing('Tesselwick couldn’t check that folder', async () => {
      const path = await pick('Choose', 'Choose a new place for your Tesselwick folder.')
      if (path === undefined) return
      const { folder, itself } = await rpcClient.workspaces.checkPick.call({ path })
      // `itself` comes along when the choice is open: picking `/disk` can give `/disk/Tesselwick`
      // as `folder` and `/disk` as `itself`. Without it, the folder goes straight to confirmation.
      if (itself) setChange({ kind: 'make', folder, itself })
      else moveTo(folder)
    })

  /** Asks for confirmation. If the folder can't be moved there, says why. */
  function moveTo(destination: Destination) {
    const step = destinationStep(destination, false)
    if (step.type === 'move') return setChange({ kind: 'move', destination })
    // This can be reached from the `make` question, which has to close before the reason is shown.
    rest()
    if (step.type === 'refused') showRefusal({ current, path: destination.path, reason: step.reason })
    else holdsAnother(destination.path)
  }

  const move = (destination: Destination) =>
    failing('Tesselwick couldn’t move your folder', async () => {
      // The state holds just the destination, so the step is worked out again to get `create`.
      // `moveTo` has made the same test, with the same arguments, before asking.
      const step = destinationStep(destination, false)
      if (step.type !== 'move') return
      const { path } = destination
      setChange({ kind: 'restarting' })
      const answer = await rpcClient.workspaces.move.call({ create: step.create, path })
      if (answer.kind === 'relaunching') return
      rest()
      if (answer.kind === 'refused') showRefusal({ current, path, reason: answer.reason })
      else if (answer.kind === 'on-next-launch') toast.info('Quit Tesselwick and open it again to move your folder.')
      else if (answer.kind === 'canceled') toast.info('Your folder wasn’t moved', { description: STAYED_OPEN })
      // A workspace has been created there meanwhile.
      else holdsAnother(path)
    })

  /** Closes the question, unless the answer has already led to the next step. */
  const dismiss = () => setChange((now) => (now === change ? REST : now))
  // `moveTo` and `askToOpen` just put up the next question; `move` and `open` are the ones that
  // act and can restart the app.
  return { askToOpen, change, dismiss, move, moveTo, open, pickToMove, pickToOpen }
}
