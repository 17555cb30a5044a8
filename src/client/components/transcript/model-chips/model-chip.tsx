import { cn } from '../../../lib/cn.ts'
import { late } from '../../late.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { getModelInfoRows, recordedModelName, recordedModelRows, type ModelInfoRow, type RecordedSide } from './model-info-rows.ts'
import { usageName, type ModelUsage } from './models-answering.ts'

const AIProviderIcon = late(async () => (await import('../../provider-marks/ai-provider-icon.tsx')).AIProviderIcon)

type ModelChipProps = { className?: string; name: string; provider?: string }

/** A model, wherever a chat speaks of one: its provider's mark and its name. */
const ModelChip = ({ className, name, provider }: ModelChipProps) => (
  <span className={cn('inline-flex min-w-0 items-center gap-1 align-bottom text-xs text-muted-foreground', className)}>
    {provider && (
      <span className="size-3.5 shrink-0 opacity-70">
        <AIProviderIcon className="size-3.5" type={provider} />
      </span>
    )}
    <span className="truncate">{name}</span>
  </span>
)

/** A model with what else is known of it. */
const ModelCardChip = ({ className, rows, ...chip }: ModelChipProps & { rows: readonly ModelInfoRow[] }) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <button className={cn('inline-flex min-w-0 cursor-default rounded-xs', className)} type="button">
        <ModelChip {...chip} />
      </button>
    </TooltipTrigger>
    <TooltipContent align="start" side="top">
      <span className="grid gap-0.5 py-0.5 text-xs">
        {rows.map((row, index) => (
          <TooltipRow key={index} {...row} />
        ))}
      </span>
    </TooltipContent>
  </Tooltip>
)

const TooltipRow = ({ label, tabular = false, value }: ModelInfoRow) => (
  <span className="flex justify-between gap-6">
    <span className="opacity-80">{label}</span>
    <span className={cn('text-right font-medium wrap-anywhere', tabular && 'tabular-nums')}>{value}</span>
  </span>
)

/** The model that answered. Another one that a provider served in its place is of the same provider. */
export const ModelUsageChip = ({ className, usage }: { className?: string; usage: ModelUsage }) => (
  <ModelCardChip className={className} name={usageName(usage)} provider={usage.provider} rows={getModelInfoRows(usage)} />
)

/** A model that was only written down: no reply has come from it yet, or none is left. */
const RecordedModelChip = ({ className, model }: { className?: string; model: RecordedSide }) => (
  <ModelCardChip className={className} name={recordedModelName(model)} provider={model.provider} rows={recordedModelRows(model)} />
)

export type SwitchSide = { usage: ModelUsage } | { recorded: RecordedSide }
export type ModelSwitchProps = { from: SwitchSide; to: SwitchSide }

export const ModelSwitch = ({ from, to }: ModelSwitchProps) => (
  <span className="inline-flex max-w-full flex-wrap items-center justify-center gap-x-1">
    Switched from <SideChip side={from} /> to <SideChip side={to} />
  </span>
)

const SideChip = ({ side }: { side: SwitchSide }) =>
  'usage' in side ? <ModelUsageChip usage={side.usage} /> : <RecordedModelChip model={side.recorded} />
