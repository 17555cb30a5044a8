import { useQuery } from '@tanstack/react-query'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { useAtom, useAtomValue } from 'jotai'
import { atomWithStorage } from 'jotai/utils'
import { useImperativeHandle, useState, type Ref } from 'react'
import { noticeFor, type ModelNotice, type ModelStatus } from '../../notice/model-notice.ts'
import { readModelStatus } from '../../notice/model-status.ts'
import { rpcClient } from '../../../base/rpc/client.ts'
import { isWorkspaceOpenAtom, NOT_OPEN_YET } from '../../../base/workspace-open.ts'
import { Delayed } from '../../../../kit/ui/delayed.tsx'
import { useCatalog } from '../use-catalog.ts'
import { ModelNoticeRow } from './model-notice-row.tsx'
import { useNoticeActions } from './use-notice-actions.ts'

/** After a connection is removed, the default model changes first. Wait for that before saying anything about the old one. */
const SETTLED_AFTER_MS = 1_000

/** New model versions that the person has declined, for all chats on this computer. */
const declinedReleasesAtom = atomWithStorage<readonly string[]>('declined-model-releases', [], undefined, { getOnInit: true })

/** States in which a message certainly can't be answered. For all others, the main process finds out. */
const REFUSED: ReadonlySet<ModelStatus['kind']> = new Set(['gone', 'movable', 'no-models', 'none-chosen', 'provider-failed'])

/** Models are known only once the workspace is open. */
const NOT_OPEN: ModelNotice = { text: NOT_OPEN_YET, tone: 'problem', dismissible: false }

export type ModelTroubleHandle = {
  /** Returns whether messages can't be answered now. If so, the note that says why lights up. */
  refusesSend: () => boolean
}

type ModelTroubleProps = {
  chooseModel?: (() => void) | undefined
  isNewChat?: boolean
  /** The chat's model: null where none is chosen, absent until that is known. */
  modelURI: AIGatewayModelURI | null | undefined
  onChoose: (modelURI: AIGatewayModelURI) => void
  ref?: Ref<ModelTroubleHandle>
}

/** Warns if the chat's model can't be used, before a message fails because of it. Also says when there is a newer version. */
export function ModelTrouble({ chooseModel, isNewChat, modelURI, onChoose, ref }: ModelTroubleProps) {
  const { catalog, hasFailed } = useCatalog()
  const [declined, setDeclined] = useAtom(declinedReleasesAtom)
  /** How many sends the notice has stopped. */
  const [stopped, setStopped] = useState({ count: 0, notice: '' })
  const { act, asItStands } = useNoticeActions({ chooseModel, onChoose })

  const status = readModelStatus({ catalog, hasFailed, isNewChat, modelURI })
  // If the keyring is locked, connections are only temporarily unavailable.
  const mayBeLocked = status.kind === 'gone' || status.kind === 'movable' || status.kind === 'no-models'
  const locked = useQuery(rpcClient.providerConfig.whyLocked.queryOptions({ enabled: mayBeLocked }))
  const isDeclined = status.kind === 'newer' && declined.includes(status.newer.canonicalId)
  const isOpen = useAtomValue(isWorkspaceOpenAtom)
  const ofModel = isDeclined || (mayBeLocked && locked.data !== null) ? undefined : noticeFor(status)
  const notice = isOpen ? ofModel : NOT_OPEN
  if (stopped.count && stopped.notice !== notice?.text) setStopped({ count: 0, notice: '' })

  useImperativeHandle(ref, () => ({
    refusesSend() {
      const refuses = notice !== undefined && (!isOpen || REFUSED.has(status.kind) || !modelURI)
      if (refuses) setStopped(({ count }) => ({ count: count + 1, notice: notice.text }))
      return refuses
    },
  }))
  if (!notice) return null
  return (
    <Delayed key={notice.text} ms={stopped.count ? 0 : SETTLED_AFTER_MS}>
      <ModelNoticeRow
        notice={asItStands(notice)}
        nudge={stopped.count}
        onAction={act}
        onDismiss={() => status.kind === 'newer' && setDeclined([...declined, status.newer.canonicalId])}
      />
    </Delayed>
  )
}
