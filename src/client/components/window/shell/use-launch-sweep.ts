import { useAtomValue, useStore } from 'jotai'
import { useEffect } from 'react'
import type { Draft } from '../../../../shared/drafts.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { applyDraftOpsAtom, areDraftsHereAtom, draftsAtom } from '../../../atoms/drafts.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { isFor, stagedAsksAtom } from '../asks/staged-asks.ts'
import { useWindowTabActions } from '../use-window-tabs/use-window-tabs.ts'

/** Has the first window of a launch clear out the drafts that nothing keeps, with their tabs. */
export function useLaunchSweep(): void {
  const store = useStore()
  const { dropGroup } = useWindowTabActions()
  const areAllHere = useAtomValue(areDraftsHereAtom)
  useEffect(() => {
    async function sweep() {
      if (!(await rpcClient.window.takeLaunchSweep.call())) return
      const asks = store.get(stagedAsksAtom)
      const hasAsks = ({ id }: Draft) => asks.some((ask) => isFor(ask, { kind: 'draft', draftId: id }))
      const left = store.get(draftsAtom).filter((draft) => draft.chatId === undefined && !holdsSomething(draft) && !hasAsks(draft))
      for (const { id } of left) dropGroup(draftGroupOf(id))
      await store.set(
        applyDraftOpsAtom,
        left.map(({ id }) => ({ type: 'remove', id })),
      )
    }
    if (areAllHere) sweep().catch(captureException)
  }, [areAllHere, dropGroup, store])
}

const holdsSomething = ({ attached, context, inFolder, sendingTo, words }: Draft): boolean =>
  sendingTo !== undefined || words.trim() !== '' || [attached, context, inFolder].some((held) => held?.length)
