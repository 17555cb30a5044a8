/*
 * Picks and draws the logo for a provider type. The vendor SVGs are imported separately and handed
 * to `fetchLate` when the module loads. Until they arrive, a map supplies something that can be
 * drawn at once, either an imported mark or an empty space. `AIProviderIcon` takes a loaded SVG
 * first, then the map's entry, then a generic icon, and adds a tooltip only on request.
 */
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { Waypoints } from 'lucide-react'
import type { ComponentType } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { onDemand } from '../../kit/tools/on-demand.ts'
import { fetchLate } from '../../kit/ui/late.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { VendorMark } from '../../kit/ui/vendor-mark.tsx'
import {
  Cerebras,
  Fireworks,
  Groq,
  Jan,
  LMStudio,
  LocalAI,
  OpenCode,
  OpenRouter,
  TesselwickProviderGlyph,
  Together,
  XAI,
  ZAI,
} from './own-marks.tsx'

type Mark = ComponentType<{ className?: string }>

const useVendorSvgs = onDemand(() => import('./vendor-svgs.ts'))
fetchLate(useVendorSvgs.fetch)

/** Reserves the space of a logo that loads late. */
const Place: Mark = ({ className }) => <span aria-hidden className={cn('inline-block shrink-0', className)} />

/**
 * A type with `Place` stays blank until the vendor SVGs supply its logo, while the others have a
 * mark from the first render. `satisfies` checks the keys against the known provider types, and
 * the wider annotation still lets `type`, a plain string, index the map.
 */
const PROVIDER_ICON_MAP: Partial<Record<string, Mark>> = {
  tesselwick: TesselwickProviderGlyph,
  'chatgpt-account': Place,
  openai: Place,
  'claude-account': Place,
  anthropic: Place,
  'grok-account': XAI,
  'x-ai': XAI,
  google: Place,
  openrouter: OpenRouter,
  vercel: Place,
  'opencode-go': OpenCode,
  'opencode-zen': OpenCode,
  minimax: Place,
  'z-ai': ZAI,
  groq: Groq,
  cerebras: Cerebras,
  deepinfra: Place,
  together: Together,
  fireworks: Fireworks,
  ollama: Place,
  lmstudio: LMStudio,
  jan: Jan,
  localai: LocalAI,
} satisfies Partial<Record<AIProviderType, Mark>>

type AIProviderIconProps = {
  type: string
  className?: string
  /** Shows the provider's logo in colour if there is one. */
  colored?: boolean
  /** Shows the company's logo instead of the provider's. */
  company?: boolean
  showTooltip?: boolean
  /** The tooltip's text, instead of the provider's name. */
  displayName?: string
}

/** The icon of a model provider, for every screen. */
export function AIProviderIcon({
  className,
  colored = false,
  company = false,
  displayName,
  showTooltip = false,
  type,
}: AIProviderIconProps) {
  const vendors = useVendorSvgs(true)
  // `company` only matters for `anthropic`, and that branch has no other SVG to fall back to.
  // Otherwise a missing colour logo falls back to the plain one. Before the SVGs load this is
  // undefined, so the map decides.
  const svg =
    company && type === 'anthropic'
      ? vendors?.ANTHROPIC_COMPANY
      : ((colored ? vendors?.PROVIDER_COLOR_SVG[type] : undefined) ?? vendors?.PROVIDER_SVG[type])
  const Mark = PROVIDER_ICON_MAP[type] ?? Waypoints
  const look = cn('size-5', colored && type === OUR_MODELS.providerType && 'text-brand-ink', className)
  const mark = svg ? <VendorMark className={look} svg={svg} /> : <Mark className={look} />

  const name = PROVIDER_METADATA.find((metadata) => metadata.type === type)?.name
  // A type that isn't in the metadata gets no tooltip, even if `displayName` is given.
  if (!showTooltip || name === undefined) return mark
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <div className="shrink-0">{mark}</div>
      </TooltipTrigger>
      <TooltipContent>{displayName ?? name}</TooltipContent>
    </Tooltip>
  )
}
