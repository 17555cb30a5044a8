import type { Api } from '../../../shared/bridge.ts'

const { api } = globalThis as { api?: Pick<Api, 'systemRegion'> }

/**
 * The locale of every date, time and number on screen. The words are English, like the app's. Order, clock and separators follow the
 * person's region.
 */
export const displayLocale = displayLocaleOf(api?.systemRegion)

export function displayLocaleOf(region: string | undefined): string {
  return region && /^([a-z]{2}|\d{3})$/i.test(region) ? `en-${region.toUpperCase()}` : 'en-US'
}
