/** In the app's own answer for a provider that could not be reached: nothing of that answer is the provider's. */
export const UNREACHABLE_CODE = 'provider_unreachable'
