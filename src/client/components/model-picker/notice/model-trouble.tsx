import { useQuery } from '@tanstack/react-query'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { useAtom } from 'jotai'
import { atomWithStorage } from 'jotai/utils'
import { useImperativeHandle, useState, type Ref } from 'react'
import { noticeFor, type ModelStatus } from '../../../lib/model-notice/model-notice.ts'
import { readModelStatus } from '../../../lib/model-notice/model-status.ts'
import { rpcClient } from '../../../rpc/client.ts'
import { Delayed } from '../../ui/delayed.tsx'
import { useCatalog } from '../use-catalog.ts'
import { ModelNoticeRow } from './model-notice-row.tsx'
import { useNoticeActions } from './use-notice-actions.ts'

/** After a connection went, the model of new chats is chosen anew before anything is said of the old one. */
const SETTLED_AFTER_MS = 1_000

/** Releases that the person did not want to move to, on this computer and in all its chats. */
const declinedReleasesAtom = atomWithStorage<readonly string[]>('declined-model-releases', [], undefined, { getOnInit: true })

/** What no message can be answered with. In any other state the main process finds out. */
const REFUSED: ReadonlySet<ModelStatus['kind']> = new Set(['gone', 'no-models', 'none-chosen', 'provider-failed'])

export type ModelTroubleHandle = {
  /** Whether a message can't be answered as things are. The note that says why lights up. */
  refusesSend: () => boolean
}

type ModelTroubleProps = {
  chooseModel?: (() => void) | undefined
  /** The chat's model: null where none is chosen, absent until that is known. */
  modelURI: AIGatewayModelURI | null | undefined
  onChoose: (modelURI: AIGatewayModelURI) => void
  ref?: Ref<ModelTroubleHandle>
}

/** Says when the chat's model does not serve, before a message fails for it, and when there is a newer one. */
export function ModelTrouble({ chooseModel, modelURI, onChoose, ref }: ModelTroubleProps) {
  const { catalog, hasFailed } = useCatalog()
  const [declined, setDeclined] = useAtom(declinedReleasesAtom)
  const [nudge, setNudge] = useState(0)
  const { act, asItStands } = useNoticeActions({ chooseModel, onChoose })

  const status = readModelStatus({ catalog, hasFailed, modelURI })
  // Behind a locked keyring connections are only out of reach.
  const mayBeLocked = status.kind === 'gone' || status.kind === 'no-models'
  const locked = useQuery(rpcClient.providerConfig.whyLocked.queryOptions({ enabled: mayBeLocked }))
  const isDeclined = status.kind === 'newer' && declined.includes(status.newer.canonicalId)
  const notice = isDeclined || (mayBeLocked && locked.data !== null) ? undefined : noticeFor(status)

  useImperativeHandle(ref, () => ({
    refusesSend() {
      const refuses = notice !== undefined && (REFUSED.has(status.kind) || !modelURI)
      if (refuses) setNudge((count) => count + 1)
      return refuses
    },
  }))
  if (!notice) return null
  return (
    <Delayed key={notice.text} ms={nudge ? 0 : SETTLED_AFTER_MS}>
      <ModelNoticeRow
        notice={asItStands(notice)}
        nudge={nudge}
        onAction={act}
        onDismiss={() => status.kind === 'newer' && setDeclined([...declined, status.newer.canonicalId])}
      />
    </Delayed>
  )
}
