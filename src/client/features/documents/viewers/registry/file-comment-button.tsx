import { useContext, type ReactNode } from 'react'
import { Button } from '../../../../kit/ui/button.tsx'
import { TesselwickGlyph } from '../../../../kit/ui/glyph-button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../../kit/ui/tooltip.tsx'
import { WindowContext } from '../../../../common/tabs/context.ts'

/** Starts a draft about what is on screen. */
export const AskButton = ({ onAsk, title }: { onAsk: () => void; title: ReactNode }) => (
  <Tooltip>
    <TooltipTrigger asChild>
      {/* Without its word it looks like the icons beside it. */}
      <Button
        className="mx-1 @max-xl:mx-0.5 @max-xl:px-1.5 @max-md:mx-0 @max-md:size-7 @max-md:px-0 @max-md:text-muted-foreground @max-md:inset-ring-0"
        onClick={onAsk}
        size="xs"
        variant="outline"
      >
        <TesselwickGlyph size={14} />
        <span className="@max-md:sr-only">Ask</span>
      </Button>
    </TooltipTrigger>
    <TooltipContent>{title}</TooltipContent>
  </Tooltip>
)

/** Shows nothing where no draft can be opened, such as inside a draft. */
export function FileAskButton({ name, path }: { name: string; path: string }) {
  const askAbout = useContext(WindowContext)?.askAbout
  return askAbout && <AskButton onAsk={() => askAbout([{ kind: 'file', path }])} title={`Ask about “${name}”`} />
}
