/*
 * Shows as a ring and a tooltip how full the model's context window is. The outer component mounts
 * the inner one only if the feature is on, so the catalog isn't asked for otherwise. The inner one
 * divides the tokens of the last reported usage by the window of the model in use.
 */
import type { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { isAuto } from '@tesselwick/ai-gateway/lib/our-models.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { useAtomValue } from 'jotai'
import { featuresAtom } from '../../../common/base/features.ts'
import { formatNumber } from '../../../kit/tools/format-number.ts'
import { routedModel } from '../../../common/models/notice/routed-model.ts'
import { getContextWindowForModel } from '../composer/context-window.ts'
import { useCatalog } from '../../../common/models/picker/use-catalog.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'
import { CircularProgressIcon } from '../../updates/update-status-badge.tsx'

type ContextRingProps = { messages: readonly TranscriptMessage[]; modelURI: AIGatewayModelURI | null | undefined }

/** An experimental feature, shown only to those who have turned it on. */
export const ContextRing = (props: ContextRingProps) => useAtomValue(featuresAtom).context_ring && <Ring {...props} />

/** Shows how much of the model's context window the conversation fills, as of its last reply. */
function Ring({ messages, modelURI }: ContextRingProps) {
  const { catalog } = useCatalog()
  // Skips messages without usage or with 0 input tokens, so the ring keeps its last value until
  // newer usage is reported.
  const last = messages.findLast(({ metadata }) => metadata.usage?.inputTokens)?.metadata
  if (!last) return null
  // The reply counts too, since it is part of the conversation that is sent next: 40,000 in and
  // 2,000 out make 42,000.
  const taken = (last.usage?.inputTokens ?? 0) + (last.usage?.outputTokens ?? 0)
  const chosen = catalog && modelURI ? routedModel(catalog, modelURI).entry : undefined
  // An automatic choice names no single model, so the model that served the last reply is used, or
  // else the one recorded with it.
  const model = chosen && !isAuto(chosen) ? chosen : (last.aiGatewayModelServed ?? last.aiGatewayModel)
  const { estimated, tokens } = getContextWindowForModel(model)
  // Capped because the count can exceed the window: 210,000 of 200,000 would be 105%.
  const percent = Math.min(100, Math.round((100 * taken) / tokens))
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span
          aria-label={`Context: ${percent}%`}
          className="grid size-7 shrink-0 place-items-center rounded-sm text-muted-foreground"
          // Keep the focus in the reply box.
          onMouseDown={(event) => event.preventDefault()}
          role="img"
          tabIndex={0}
        >
          <CircularProgressIcon progress={percent} />
        </span>
      </TooltipTrigger>
      <TooltipContent>
        {formatNumber(taken)} of {estimated && 'about '}
        {formatNumber(tokens)} tokens of context
      </TooltipContent>
    </Tooltip>
  )
}
