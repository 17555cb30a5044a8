import type { ModelFeature } from './model.ts'

const TEXT: ModelFeature[] = ['inputText', 'outputText', 'tools']
const IMAGE: ModelFeature[] = [...TEXT, 'inputImage']

/** The first pattern that matches the last part of an id, in lower case, decides which features the model has. */
const FEATURES: [RegExp, ModelFeature[]][] = [
  [/^gpt-(?:3|oss)|^o[13]-mini/, TEXT],
  [/^gemini-/, ['inputAudio', 'inputFile', 'inputVideo', 'inputImage', ...TEXT]],
  [/^(?:gpt-\d|chatgpt-|o\d)/, ['inputFile', 'inputImage', ...TEXT]],
  [/vision|multimodal|omni|[\d.-]vl(?![a-z])|-ocr|^glm.*\dv(?![a-z])/, IMAGE],
  [
    /^(?:meta-)?llama-?(?:[23]|v[23])|^codellama|^(?:deepseek-?(?:v[1-3]|r1|coder|chat|reasoner|llm)|glm|granite|minimax-m|nemotron|olmo|phi|smollm|starcoder)/,
    TEXT,
  ],
  [/^(?:codeqwen|qwen(?:-?[12]|-?3(?!\.[5-9])|-coder)|qwq|kimi-k2(?!\.[5-9]))/, TEXT],
  [/^(?:codestral|mistral(?:-7b|-nemo|:|$)|mixtral|command-r|codegemma|gemma-?2?(?::|-\d+b|$)|gemma-?3[:-](?:270m|1b))/, TEXT],
]

/**
 * What a model accepts and can do, judged by its canonical id alone. For lists that don't say. `seesImages` is what the server says about
 * it, if anything. An unknown model counts as able to see: if it refuses pictures, they are left out, but nobody would notice that a model
 * never gets any.
 */
export function getModelFeatures(canonicalId: string, seesImages?: boolean): ModelFeature[] {
  const name = canonicalId.toLowerCase().split('/').findLast(Boolean) ?? ''
  const known = FEATURES.find(([pattern]) => pattern.test(name))?.[1] ?? IMAGE
  if (seesImages === undefined) return [...known]
  const others = known.filter((feature) => feature !== 'inputImage')
  return seesImages ? [...others, 'inputImage'] : others
}
