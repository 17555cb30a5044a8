import type { ModelFeature } from './model.ts'

const TEXT: ModelFeature[] = ['inputText', 'outputText', 'tools']
const IMAGE: ModelFeature[] = [...TEXT, 'inputImage']

/** The first line whose pattern fits an id says what the model takes and does. */
const FEATURES: [RegExp, ModelFeature[]][] = [
  [/^claude-/, IMAGE],
  [/^gemini-/, ['inputAudio', 'inputFile', 'inputVideo', 'inputImage', ...TEXT]],
  [/^(?:gpt-\d|o-)/, ['inputFile', 'inputImage', ...TEXT]],
  [/^grok-/, IMAGE],
  [/^llama-4/, IMAGE],
  [/^glm.*v$/, IMAGE],
]

/** What a model takes and does, judged by its canonical id alone: for lists that don't tell. */
export function getModelFeatures(canonicalId: string): ModelFeature[] {
  return [...(FEATURES.find(([pattern]) => pattern.test(canonicalId))?.[1] ?? TEXT)]
}
