import { Wrench } from 'lucide-react'
import { useMemo } from 'react'
import type { ToolCardProps } from '../../transcript/contexts.ts'
import { ToolCardCode } from '../tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'
import { ToolCard, ToolCardHeader } from '../tool-card/tool-card.tsx'

/** A call of a tool that this build does not have: all that is stored of it. */
export function ToolUnavailable({ part }: Pick<ToolCardProps, 'part'>) {
  const text = useMemo(() => writtenOut(part), [part])
  return (
    <ToolCard>
      <ToolCardHeader className="last:border-b-0">
        <Wrench absoluteStrokeWidth className="text-muted-foreground" size={12} strokeWidth={1.5} />
        <span className="text-xs font-medium text-muted-foreground">Unknown tool</span>
      </ToolCardHeader>
      {text !== undefined && (
        <ToolCardSection collapsedHeight={256} copyText={text} startsWrapped>
          <ToolCardCode code={text} language="json" />
        </ToolCardSection>
      )}
    </ToolCard>
  )
}

function writtenOut(value: unknown): string | undefined {
  try {
    return JSON.stringify(value, undefined, 2)
  } catch {
    // Something in it cannot be written, such as a loop: the card stands without it.
    return undefined
  }
}
