/*
 * Explains a failed call in a sentence. In developer mode the raw error text follows in a card of
 * its own, folded and with a copy button, so that others only see the sentence. Without an error
 * text, or with an empty one, that card is left out.
 */
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { useTabDeveloperMode } from '../../../common/base/use-developer-mode.ts'
import { failureSentence } from './failure-sentence.ts'
import { StepSentence } from './step-sentence.tsx'
import { ToolCardCode } from './tool-card/tool-card-code.tsx'
import { ToolCardSection } from './tool-card/tool-card-section.tsx'
import { ToolCard } from './tool-card/tool-card.tsx'

/** What an open step says about a failed call. */
export function ToolCallError({ part }: { part: ToolPart }) {
  const isDeveloper = useTabDeveloperMode()
  return (
    <>
      <StepSentence>{failureSentence(part)}</StepSentence>
      {isDeveloper && part.errorText && (
        <ToolCard className="mt-2">
          <ToolCardSection collapsedHeight={256} copyText={part.errorText} startsWrapped>
            <ToolCardCode className="text-developer" code={part.errorText} />
          </ToolCardSection>
        </ToolCard>
      )}
    </>
  )
}
