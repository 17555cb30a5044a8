/** The debug pages by address, with the names of their tabs. Everything else about them is loaded with the pages. */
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

/** The listed address for a path, with or without a slash at the end. */
export function debugAddressAt(pathname: string): DebugPageAddress | undefined {
  const address = withoutLastSlash(pathname)
  return isDebugPageAddress(address) ? address : undefined
}

export function debugPageTitle(pathname: string): string {
  const address = debugAddressAt(pathname)
  return address ? DEBUG_PAGE_LABELS[address] : 'Debug pages'
}
