/** The code in the app's own response when a provider can't be reached. Nothing in that response comes from the provider. */
export const UNREACHABLE_CODE = 'provider_unreachable'
