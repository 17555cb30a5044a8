/*
 * Tells the person above the reply box that the chat's model does not serve, and carries out the
 * way on that they press. `ModelTrouble` feeds providers, catalog, disabled ids and the chat's URI
 * to `modelStatusOf`, turns the status into a notice with `noticeFor`, and shows it through
 * `ModelNoticeRow` after a delay. A pressed button hands its action object back to `act`, which
 * either calls the parent, opens the dialog or makes a remote call.
 */
import { useQuery } from '@tanstack/react-query'
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { useState } from 'react'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'
import { AddProviderDialog } from '../../add-provider/add-provider-dialog.tsx'
import { useModelCatalog, useProviderConfigs } from '../../add-provider/connections.ts'
import { ReplyNoteButton } from '../../transcript/composer-dock/reply-note-button.tsx'
import { ReplyNote } from '../../transcript/composer-dock/reply-note.tsx'
import { Delayed } from '../../ui/delayed.tsx'
import { toast } from '../../ui/toast/index.ts'
import { noticeFor, type ModelNotice, type ModelNoticeAction } from './model-notice.ts'
import { modelStatusOf } from './model-status.ts'

type ModelNoticeRowProps = { notice: ModelNotice; nudge?: number; onAction: (action: ModelNoticeAction) => void }

/** Over the reply box: why the chat's model does not serve, and what leads on. */
export const ModelNoticeRow = ({ notice: { action, detail, secondary, text }, nudge = 0, onAction }: ModelNoticeRowProps) => (
  <ReplyNote
    action={
      <>
        {secondary && <ReplyNoteButton onClick={() => onAction(secondary)}>{secondary.label}</ReplyNoteButton>}
        {action && (
          <ReplyNoteButton emphasis={secondary !== undefined} onClick={() => onAction(action)}>
            {action.label}
          </ReplyNoteButton>
        )}
      </>
    }
    data-slot="model-notice"
    nudge={nudge}
    tone="warn"
  >
    <span title={detail}>{text}</span>
  </ReplyNote>
)

/** A connection that has just come or changed has its models read first. */
const SETTLED_AFTER_MS = 1_500

type ModelTroubleProps = {
  chooseModel?: () => void
  /**
   * While undefined no notice shows, even though `modelStatusOf` could answer `none-chosen` or
   * `no-models`.
   */
  modelURI: AIGatewayModelURI | undefined
  onChoose: (modelURI: AIGatewayModelURI) => void
}

/** Says when a chosen model does not serve any more, before a message fails for it. Whoever chose none is told as they send. */
export function ModelTrouble({ chooseModel, modelURI, onChoose }: ModelTroubleProps) {
  const [isAdding, setAdding] = useState(false)
  const providers = useProviderConfigs()
  const catalog = useModelCatalog()
  // Undefined until the query has data, which `modelStatusOf` reads as `loading`, so nothing is
  // said too early.
  const disabled = useQuery(liveOptions(rpcClient.providerConfig.live.disabled)()).data
  const status = modelStatusOf({ catalog, disabled, modelURI, providers })
  const isGone = status.kind === 'gone'
  // Behind a locked keyring it is only out of reach.
  const locked = useQuery(rpcClient.providerConfig.whyLocked.queryOptions({ enabled: isGone }))
  // `locked.data` is undefined until the answer comes, and that also differs from null. A `gone`
  // notice therefore waits for an explicit null; a `provider-failed` one does not wait.
  const notice = !modelURI || (isGone && locked.data !== null) ? undefined : noticeFor(status)

  const act = (action: ModelNoticeAction) => {
    // Failures name the pressed button, as in “Couldn’t do that: Enable Work”.
    const tell = (cause: unknown) => toast.error(`Couldn’t do that: ${action.label}`, { cause })
    switch (action.kind) {
      case 'switch':
        return onChoose(action.model.uri)
      case 'choose':
        return chooseModel?.()
      case 'add-provider':
        return setAdding(true)
      case 'enable':
        // Nothing is changed locally: the notice goes only when the queried data yields another
        // status. `void` drops the promise, so `tell` has to catch its rejection here.
        return void rpcClient.providerConfig.setEnabled.call({ id: action.id, enabled: true }).catch(tell)
      case 'retry':
        return void rpcClient.gateway.models.readAgain.call().catch(tell)
    }
  }
  // Keyed by text, so a different message starts its wait anew, while a change of buttons alone
  // updates in place. The dialog stands outside the condition and stays open if the notice
  // disappears while a provider is being added.
  return (
    <>
      {notice && (
        <Delayed key={notice.text} ms={SETTLED_AFTER_MS}>
          <ModelNoticeRow notice={notice} onAction={act} />
        </Delayed>
      )}
      <AddProviderDialog onOpenChange={setAdding} onSuccess={() => setAdding(false)} open={isAdding} providers={providers} />
    </>
  )
}
