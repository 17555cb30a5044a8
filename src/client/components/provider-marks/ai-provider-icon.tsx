/*
 * Turns a provider's type into the mark that stands for it, with a tooltip on request. The type
 * picks a component from a fixed map, with a generic icon for types that the map lacks; the colour
 * and company options can then change the choice. The name in the tooltip comes from the gateway's
 * metadata rather than from this map, so a provider needs an entry there too before a tooltip
 * appears.
 */
import { OUR_MODELS } from '@tesselwick/ai-gateway/lib/our-models.ts'
import { PROVIDER_METADATA } from '@tesselwick/ai-gateway/lib/provider-metadata.ts'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import { Waypoints } from 'lucide-react'
import type { ComponentType } from 'react'
import { cn } from '../../lib/cn.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/tooltip.tsx'
import { VendorMark, type ShippedSvg } from '../vendor-mark.tsx'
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

/**
 * Marks take their size and colour through `className`, so one written by hand and one made by
 * `letter` can be swapped freely.
 */
type Mark = ComponentType<{ className?: string }>

/** A letter, for providers without a mark of their own here. */
const letter = (character: string): Mark =>
  function LetterMark({ className }) {
    return (
      <svg aria-hidden className={className} fill="currentColor" viewBox="0 0 24 24">
        <text dominantBaseline="central" fontSize="21" fontWeight="600" textAnchor="middle" x="12" y="12.5">
          {character}
        </text>
      </svg>
    )
  }

/**
 * The annotation lets any string be looked up and makes a miss `undefined`, while `satisfies`
 * still rejects a key that isn't a known provider type.
 */
const PROVIDER_ICON_MAP: Partial<Record<string, Mark>> = {
  tesselwick: TesselwickProviderGlyph,
  'chatgpt-account': letter('O'),
  openai: letter('O'),
  'claude-account': letter('C'),
  anthropic: letter('C'),
  'grok-account': XAI,
  'x-ai': XAI,
  google: letter('G'),
  openrouter: OpenRouter,
  vercel: letter('V'),
  'opencode-go': OpenCode,
  'opencode-zen': OpenCode,
  minimax: letter('M'),
  'z-ai': ZAI,
  groq: Groq,
  cerebras: Cerebras,
  deepinfra: letter('D'),
  together: Together,
  fireworks: Fireworks,
  ollama: letter('O'),
  lmstudio: LMStudio,
  jan: Jan,
  localai: LocalAI,
} satisfies Partial<Record<AIProviderType, Mark>>

/** Coloured marks, for the kinds of provider that have one. */
const PROVIDER_COLOR_SVG: Partial<Record<string, ShippedSvg>> = {}
/**
 * Made once here rather than during a render: each call of `letter` returns a new component, which
 * React would mount afresh, and the identity check in `AIProviderIcon` would no longer match.
 */
const AnthropicCompany = letter('A')

type AIProviderIconProps = {
  /**
   * A plain string, so types that this code doesn't know are accepted and get the fallback.
   */
  type: string
  className?: string
  /** Draws the provider's coloured mark where it has one. */
  colored?: boolean
  /** Draws the company's mark in place of the provider's. */
  company?: boolean
  showTooltip?: boolean
  /** The tooltip's text in place of the provider's name. */
  displayName?: string
}

/** How every screen draws a provider of models. */
export function AIProviderIcon({
  className,
  colored = false,
  company = false,
  displayName,
  showTooltip = false,
  type,
}: AIProviderIconProps) {
  const coloredSvg = colored ? PROVIDER_COLOR_SVG[type] : undefined
  // For `anthropic`, `company` gives the letter A and its absence the letter C. For other types
  // `company` changes nothing, and a type outside the map gets `Waypoints`.
  const Mark = company && type === 'anthropic' ? AnthropicCompany : (PROVIDER_ICON_MAP[type] ?? Waypoints)
  const look = cn('size-5', colored && type === OUR_MODELS.providerType && 'text-brand-ink', className)
  // The company's mark wins over a coloured one, since the coloured one stands for the provider.
  const mark = coloredSvg && Mark !== AnthropicCompany ? <VendorMark className={look} svg={coloredSvg} /> : <Mark className={look} />

  const name = PROVIDER_METADATA.find((metadata) => metadata.type === type)?.name
  // `displayName` replaces a known name but can't supply a missing one: a type without metadata
  // gets the bare mark even when `showTooltip` and `displayName` are both given.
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
