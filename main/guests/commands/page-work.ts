/** Commands that read or change the page, in addition to all those of the domains below. */
const PAGE_COMMANDS = new Set([
  'Emulation.setDeviceMetricsOverride',
  'Page.bringToFront',
  'Page.captureScreenshot',
  'Page.captureSnapshot',
  'Page.handleJavaScriptDialog',
  'Page.navigate',
  'Page.navigateToHistoryEntry',
  'Page.printToPDF',
  'Page.reload',
  'Page.setDocumentContent',
  'Page.startScreencast',
  'Page.stopLoading',
  'Runtime.callFunctionOn',
  'Runtime.evaluate',
])
const PAGE_DOMAINS = ['Accessibility.', 'DOM.', 'DOMSnapshot.', 'Input.', 'WebMCP.']

/**
 * Whether a command is an agent's work in a page, as opposed to its program's housekeeping: sessions, domains, and checks whether the page
 * answers.
 */
export function isPageWork(method: string, params?: unknown): boolean {
  if (/\.(enable|disable)$/.test(method)) return false
  if (method === 'Runtime.evaluate') {
    const { expression } = (params ?? {}) as { expression?: unknown }
    return typeof expression !== 'string' || expression.trim() !== '1'
  }
  return PAGE_COMMANDS.has(method) || PAGE_DOMAINS.some((domain) => method.startsWith(domain))
}
