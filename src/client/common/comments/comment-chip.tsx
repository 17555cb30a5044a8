import { cutAtWord } from '@tesselwick/shared/cut-text.ts'
import type { ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'

/** The number of an ask within its file, shown on its mark, its pill and its chip. */
const AskNumber = ({ n }: { n: number }) => (
  <span className="grid h-4 min-w-4 shrink-0 place-items-center rounded-full bg-brand px-1 text-2xs font-medium text-brand-foreground tabular-nums">
    {n}
  </span>
)

const CHIP_CLASS_NAME = 'inline-flex h-7 max-w-72 min-w-0 items-center rounded-md bg-card text-sm inset-ring inset-ring-border select-none'

type AskChipProps = { n: number; label: ReactNode; children?: ReactNode; className?: string; detail: ReactNode }

/** A place that the person asked about, with the question in a tooltip. `label` is the element that takes the focus. */
export const AskChip = ({ children, className, detail, label, n }: AskChipProps) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <span className={cn(CHIP_CLASS_NAME, 'gap-1.5 px-1.5', className)} data-slot="ask-chip">
        <AskNumber n={n} />
        {label}
        {children}
      </span>
    </TooltipTrigger>
    <TooltipContent className="flex-col gap-1 text-left" collisionPadding={10} maxWidth="22rem">
      {detail}
    </TooltipContent>
  </Tooltip>
)

const MOST_WORDS_LENGTH = 24

/** The marked words as a name for their place. Places without words, and cells of a table, are named by where they are. */
export function nameOfPlace({ excerpt = '', target }: { excerpt?: string; target: string }): string {
  const words = excerpt.startsWith('|') ? '' : excerpt.replace(/\s+/g, ' ').trim()
  const shown = cutAtWord(words, MOST_WORDS_LENGTH)
  return shown ? `“${shown}${shown === words ? '' : '…'}”` : target
}

type AskDetailProps = { excerpt?: string; instruction: string; name: string; target: string }

export const AskDetail = ({ excerpt, instruction, name, target }: AskDetailProps) => (
  <>
    <span className="font-medium">
      {name} · {target}
    </span>
    {instruction && <span className="whitespace-pre-wrap">{instruction}</span>}
    {excerpt && <span className="line-clamp-4 font-mono whitespace-pre-wrap">{excerpt}</span>}
  </>
)
