import { useContext, type ReactNode } from 'react'
import { Button } from '../../../../kit/ui/button.tsx'
import { TesselwickGlyph } from '../../../../kit/ui/glyph-button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../../kit/ui/tooltip.tsx'
import { WindowContext } from '../../../../common/tabs/context.ts'

/** Starts a draft about what is on screen. */
export const AskButton = ({ onAsk, title }: { onAsk: () => void; title: ReactNode }) => (
  <Tooltip disableHoverableContent>
    <TooltipTrigger asChild>
      <Button className="mx-1 @max-xl:mx-0.5 @max-xl:px-1.5" onClick={onAsk} size="xs" variant="outline">
        <TesselwickGlyph size={14} />
        Ask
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
