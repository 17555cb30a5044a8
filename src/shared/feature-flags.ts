/** This build's experiments. Each is off until the person turns it on in the settings for developers. */
export const FEATURE_METADATA = {
  context_ring: {
    title: 'Context ring',
    description: 'Shows in the reply box how full the model’s context is',
  },
}
export type FeatureName = keyof typeof FEATURE_METADATA
export const FEATURE_NAMES = Object.keys(FEATURE_METADATA) as FeatureName[]
