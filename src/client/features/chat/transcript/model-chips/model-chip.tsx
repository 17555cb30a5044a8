import { cn } from '../../../../kit/tools/cn.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../../kit/ui/tooltip.tsx'
import { getModelInfoRows, recordedModelName, recordedModelRows, type ModelInfoRow, type RecordedSide } from './model-info-rows.ts'
import { usageName, type ModelUsage } from './models-answering.ts'

const AIProviderIcon = late(async () => (await import('../../../../common/providers/ai-provider-icon.tsx')).AIProviderIcon)

type ModelChipProps = { className?: string; name: string; provider?: string }

/** A model's name with its provider's mark, as used throughout a chat. */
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

/** A model's chip with a tooltip of further details. */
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

/**
 * The chip of a model that answered. If the provider served another model instead, that one has the same provider, so the mark is still
 * right.
 */
export const ModelUsageChip = ({ className, usage }: { className?: string; usage: ModelUsage }) => (
  <ModelCardChip className={className} name={usageName(usage)} provider={usage.provider} rows={getModelInfoRows(usage)} />
)

/** The chip of a model that is only known from a record, because it has no reply in the chat. */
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
