/** The pages for developers by their addresses, as tabs on them are called. The rest of what is known of them comes with the pages. */
export const DEBUG_PAGE_LABELS = {
  '/debug/transcript': 'Transcript',
  '/debug/components/tool-calls': 'Tool calls',
  '/debug/question': 'Questions',
  '/debug/components/chat-cards': 'Failures and permissions',
  '/debug/app-states': 'App states',
  '/debug/notices': 'Notices',
  '/debug/components/controls': 'Controls',
  '/debug/components/elevation': 'Elevation',
  '/debug/components/typography': 'Typography',
  '/debug/components/icons': 'Icons',
} as const
export type DebugPageAddress = keyof typeof DEBUG_PAGE_LABELS

const withoutLastSlash = (pathname: string) => pathname.replace(/\/$/, '')

const isDebugPageAddress = (address: string): address is DebugPageAddress => Object.hasOwn(DEBUG_PAGE_LABELS, address)

/** The listed address that a path is on, with or without a slash at its end. */
export function debugAddressAt(pathname: string): DebugPageAddress | undefined {
  const address = withoutLastSlash(pathname)
  return isDebugPageAddress(address) ? address : undefined
}

export function debugPageTitle(pathname: string): string {
  const address = debugAddressAt(pathname)
  return address ? DEBUG_PAGE_LABELS[address] : 'Debug pages'
}
