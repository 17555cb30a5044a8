import {
  FilePenLine,
  FileText,
  Globe,
  ImagePlus,
  KeyRound,
  Lightbulb,
  ListChecks,
  Megaphone,
  Plug,
  Search,
  Sparkles,
  SquareTerminal,
  Wrench,
  type LucideIcon,
} from 'lucide-react'
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { StepPart } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { WarningMark } from '../../../../kit/ui/warning-mark.tsx'

/** The name of a step's tool, which selects its icon. */
const toolOf = ({ tool }: Pick<StepPart, 'tool'>): string => tool.replace(/^tool-/, '')

/** Whether a step went wrong. A step that was cut off counts only if it took too long. */
export function isWarned(step: Pick<StepPart, 'blocked' | 'exitedBadly' | 'status' | 'stoppedBy'>): boolean {
  if (step.blocked || step.exitedBadly) return true
  return step.status === 'failed' && (step.stoppedBy ?? 'timeout') === 'timeout'
}

const TOOL_ICONS: Record<ToolName | 'reasoning', LucideIcon> = {
  ask_permission: KeyRound,
  bash: SquareTerminal,
  choose: ListChecks,
  connect_app: Plug,
  edit_file: FilePenLine,
  generate_image: ImagePlus,
  load_skill: Sparkles,
  offer_feedback: Megaphone,
  read_file: FileText,
  reasoning: Lightbulb,
  unavailable: Wrench,
  web_fetch: Globe,
  web_search: Search,
  write_file: FilePenLine,
}

function glyphOf(step: StepPart | undefined): keyof typeof TOOL_ICONS {
  // A command that drives the browser gets the icon of a web page.
  return step?.shows?.kind === 'page' ? 'web_fetch' : glyphNamed(step ? toolOf(step) : '')
}

const glyphNamed = (tool: string) => (Object.hasOwn(TOOL_ICONS, tool) ? (tool as keyof typeof TOOL_ICONS) : 'unavailable')

/** The icon for a tool, by the type of its parts. Unknown tools get a general one. */
export const toolIcon = (type = ''): LucideIcon => TOOL_ICONS[glyphNamed(toolOf({ tool: type }))]

type StepMarkProps = {
  step?: StepPart
  /** Shows a warning. By default it does so if the step went wrong. */
  warns?: boolean
  /** Fades the mark in, because it replaces another one. */
  arrives?: boolean
}

export function StepMark({ arrives = false, step, warns = step !== undefined && isWarned(step) }: StepMarkProps) {
  if (warns) return <WarningMark />
  const Icon = TOOL_ICONS[glyphOf(step)]
  return (
    <span
      aria-hidden
      className={cn(
        'grid size-5 shrink-0 place-items-center rounded-xs bg-accent text-muted-foreground',
        arrives && 'transition-[opacity,scale] duration-(--time-travel) ease-out starting:scale-75 starting:opacity-0',
      )}
    >
      <Icon absoluteStrokeWidth size={12} strokeWidth={1.5} />
    </span>
  )
}
