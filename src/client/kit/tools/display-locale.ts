import type { Api } from '../../../shared/bridge.ts'

const { api } = globalThis as { api?: Pick<Api, 'systemRegion'> }

/**
 * Browsers know no English for these regions, and would write their dates like American ones, with the month first. Listed is the English
 * with the same order, clock and separators. All others get the British one.
 */
const CLOSEST_ENGLISH = [
  ['en-DE', 'AR AZ BA BO BR CL CO CR EC GR HR IS LU MA ME MK PY RS TR UY VE VN'],
  ['en-FR', 'AM BG BY CI KG KZ MC RU'],
  ['en-AU', 'BD DO EG ET GT HN IQ JO KW LB NI OM QA SA SV SY YE'],
  ['en-JP', 'CN IR MN'],
  ['en-CA', 'KR TW'],
  ['en-US', 'PA'],
] as const

/**
 * The locale of every date, time and number on screen. The words are English, like the app's. Order, clock and separators follow the
 * person's region.
 */
export const displayLocale = displayLocaleOf(api?.systemRegion)

export function displayLocaleOf(region: string | undefined): string {
  if (!region || !/^([a-z]{2}|\d{3})$/i.test(region)) return 'en-US'
  const own = `en-${region.toUpperCase()}`
  if (Intl.DateTimeFormat(own).resolvedOptions().locale === own) return own
  return CLOSEST_ENGLISH.find(([, regions]) => regions.includes(own.slice(3)))?.[0] ?? 'en-GB'
}
