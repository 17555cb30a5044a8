import { Wrench } from 'lucide-react'
import { useMemo } from 'react'
import type { ToolCardProps } from '../../../../common/chats/contexts.ts'
import { ToolCardCode } from '../tool-card/tool-card-code.tsx'
import { ToolCardSection } from '../tool-card/tool-card-section.tsx'
import { ToolCard, ToolCardHeader } from '../tool-card/tool-card.tsx'

/** Shows the stored data of a call whose tool this build doesn't have. */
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
    // The value can't be serialized, for example because it refers to itself. Leave it out.
    return undefined
  }
}
