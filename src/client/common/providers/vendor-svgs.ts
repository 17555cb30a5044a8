/*
 * Imports logos as SVG text through `?raw` and files them by provider type in two maps, one in
 * colour and one in the text colour. Neither map is complete: `z-ai`, `cerebras`, `together` and
 * `fireworks` are only in colour, while `openai`, `chatgpt-account`, `vercel` and `ollama` are
 * only in the text colour, so a lookup can give undefined. `satisfies Marks` checks the keys
 * against the known provider types, while the declared type allows a lookup with any string. The
 * imports are static, so a module has to import this one dynamically to keep the logos out of its
 * own chunk.
 */
import anthropic from '@lobehub/icons-static-svg/icons/anthropic.svg?raw'
import cerebras from '@lobehub/icons-static-svg/icons/cerebras-color.svg?raw'
import claudeInColour from '@lobehub/icons-static-svg/icons/claude-color.svg?raw'
import claude from '@lobehub/icons-static-svg/icons/claude.svg?raw'
import deepinfraInColour from '@lobehub/icons-static-svg/icons/deepinfra-color.svg?raw'
import deepinfra from '@lobehub/icons-static-svg/icons/deepinfra.svg?raw'
import fireworks from '@lobehub/icons-static-svg/icons/fireworks-color.svg?raw'
import geminiInColour from '@lobehub/icons-static-svg/icons/gemini-color.svg?raw'
import gemini from '@lobehub/icons-static-svg/icons/gemini.svg?raw'
import minimaxInColour from '@lobehub/icons-static-svg/icons/minimax-color.svg?raw'
import minimax from '@lobehub/icons-static-svg/icons/minimax.svg?raw'
import ollama from '@lobehub/icons-static-svg/icons/ollama.svg?raw'
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw'
import together from '@lobehub/icons-static-svg/icons/together-color.svg?raw'
import vercel from '@lobehub/icons-static-svg/icons/vercel.svg?raw'
import zhipu from '@lobehub/icons-static-svg/icons/zhipu-color.svg?raw'
import type { AIProviderType } from '@tesselwick/ai-gateway/lib/provider-type.ts'
import type { ShippedSvg } from '../../kit/ui/vendor-mark.tsx'

// The official logos of providers. They aren't needed when a window starts, so they load later.

type Marks = Partial<Record<AIProviderType, ShippedSvg>>

/** Logos in colour, for the providers that have one. */
export const PROVIDER_COLOR_SVG: Partial<Record<string, ShippedSvg>> = {
  'claude-account': claudeInColour,
  anthropic: claudeInColour,
  google: geminiInColour,
  minimax: minimaxInColour,
  'z-ai': zhipu,
  cerebras,
  deepinfra: deepinfraInColour,
  together,
  fireworks,
} satisfies Marks

/** Logos in the text colour. */
export const PROVIDER_SVG: Partial<Record<string, ShippedSvg>> = {
  'chatgpt-account': openai,
  openai,
  'claude-account': claude,
  anthropic: claude,
  google: gemini,
  vercel,
  minimax,
  deepinfra,
  ollama,
} satisfies Marks

/**
 * Kept outside the maps, where `anthropic` stands for the Claude logo instead.
 */
export const ANTHROPIC_COMPANY = anthropic
