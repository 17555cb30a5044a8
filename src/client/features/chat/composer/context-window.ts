/** Context windows by the beginning of a model's id, for models whose catalog entry has none. */
const MODEL_CONTEXT_WINDOW_PREFIXES: readonly (readonly [prefix: string, tokens: number])[] = [
  ['claude-', 200_000],
  ['deepseek-', 128_000],
  ['gemini-', 1_000_000],
  ['gpt-', 400_000],
  ['gpt-3', 16_000],
  ['gpt-4', 128_000],
  ['gpt-4.1', 1_000_000],
  ['gpt-oss', 128_000],
  ['grok-', 256_000],
  ['mistral-', 128_000],
]
const DEFAULT_CONTEXT_WINDOW = 128_000

/** A model's context window in tokens, and whether that is a guess. */
export function getContextWindowForModel(model: { canonicalId?: string; contextLength?: number } | undefined): {
  tokens: number
  estimated: boolean
} {
  if (model?.contextLength) return { tokens: model.contextLength, estimated: false }
  const known = MODEL_CONTEXT_WINDOW_PREFIXES.filter(([prefix]) => model?.canonicalId?.startsWith(prefix))
  const [, tokens] = known.toSorted(([a], [b]) => b.length - a.length).at(0) ?? ['', DEFAULT_CONTEXT_WINDOW]
  return { tokens, estimated: true }
}
