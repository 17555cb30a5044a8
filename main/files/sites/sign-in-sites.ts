import { siteOf } from './site-hosts.ts'

/** Sites on which one sign-in works everywhere. After signing out of only one of them, it would sign the person in again by itself. */
const SHARED_SIGN_INS = [
  ['google.com', 'gmail.com', 'youtube.com'],
  ['microsoft.com', 'live.com', 'microsoftonline.com', 'office.com', 'office365.com', 'outlook.com', 'sharepoint.com', 'cloud.microsoft'],
  ['atlassian.com', 'atlassian.net', 'bitbucket.org', 'trello.com'],
  ['apple.com', 'icloud.com'],
]

/** The sites that the sign-in of these pages opens. The pages' own sites come first. */
export function signInSites(addresses: readonly string[]): string[] {
  const own = addresses.map((address) => siteOf(new URL(address).hostname))
  const shared = SHARED_SIGN_INS.filter((sites) => sites.some((site) => own.includes(site)))
  return Array.from(new Set([...own, ...shared.flat()]))
}
