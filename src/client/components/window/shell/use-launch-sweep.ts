import { useAtomValue, useStore } from 'jotai'
import { useEffect } from 'react'
import { COMPOSE_KEY } from '../../../../shared/kept-files.ts'
import { draftGroupOf } from '../../../../shared/tab-groups.ts'
import { applyDraftOpsAtom, areDraftsHereAtom, draftsAtom } from '../../../atoms/drafts.ts'
import { captureException } from '../../../lib/exception-capture/capture.ts'
import { keptInOtherWindows } from '../../../lib/kept-state.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { composeAtom, floatingDrafts } from '../compose-windows/compose-state.ts'
import { isLeftEmpty } from '../drafts/holds-something.ts'
import { useWindowTabActions } from '../use-window-tabs/use-window-tabs.ts'

/** Has the first window of a launch clear out the drafts that nothing keeps, with their tabs. */
export function useLaunchSweep(): void {
  const store = useStore()
  const { dropGroup } = useWindowTabActions()
  const areAllHere = useAtomValue(areDraftsHereAtom)
  useEffect(() => {
    async function sweep() {
      if (!(await rpcClient.window.takeLaunchSweep.call())) return
      const floating = floatingDrafts([store.get(composeAtom), ...keptInOtherWindows(COMPOSE_KEY)])
      const left = store
        .get(draftsAtom)
        .filter((draft) => draft.chatId === undefined && !floating.has(draft.id) && isLeftEmpty(store, draft))
      for (const { id } of left) dropGroup(draftGroupOf(id))
      await store.set(
        applyDraftOpsAtom,
        left.map(({ id }) => ({ type: 'remove', id })),
      )
    }
    if (areAllHere) sweep().catch(captureException)
  }, [areAllHere, dropGroup, store])
}
