import type { ModelFeature } from './model.ts'

const TEXT: ModelFeature[] = ['inputText', 'outputText', 'tools']
const IMAGE: ModelFeature[] = [...TEXT, 'inputImage']

/** The first pattern that matches an id decides which features the model has. */
const FEATURES: [RegExp, ModelFeature[]][] = [
  [/^claude-/, IMAGE],
  [/^gemini-/, ['inputAudio', 'inputFile', 'inputVideo', 'inputImage', ...TEXT]],
  [/^(?:gpt-\d|o-)/, ['inputFile', 'inputImage', ...TEXT]],
  [/^grok-/, IMAGE],
  [/^llama-4/, IMAGE],
  [/^glm.*v$/, IMAGE],
]

/** What a model accepts and can do, judged by its canonical id alone. For lists that don't say. */
export function getModelFeatures(canonicalId: string): ModelFeature[] {
  return [...(FEATURES.find(([pattern]) => pattern.test(canonicalId))?.[1] ?? TEXT)]
}
