import type { OfSession } from '../../base/turns/turn-hook.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { pageOnItsWay } from '../../guests/loads.ts'
import { pageRules } from '../../guests/page-rules.ts'
import { mayReadIn } from '../../shell/paths/refusals.ts'
import { CdpRefusal } from './cdp-messages.ts'
import { BLANK, type ProxyTab } from './chat-targets.ts'
import type { BridgeServices } from './services.ts'
import { loadAgain, loadInNewTab } from './target-session/load-in-new-tab.ts'

const capture = captureFor('agent-tabs')

/** Opens a page tab of the chat for a session's work, in the background. */
export async function openTab({ browser, layoutOf, tabs }: BridgeServices, of: OfSession, url?: string): Promise<ProxyTab> {
  const { chatId, sessionId } = of
  const notOpened = () => new CdpRefusal('The window did not open a tab. Try again.')
  const tabId = await tabs.requestWindowTab({ askedBy: chatId, group: chatId, show: false, ...(url !== undefined && { url }) })
  if (!tabId) throw notOpened()
  // Without this, the window would load the address too.
  const arrived = url === undefined ? undefined : pageOnItsWay(tabId)
  try {
    try {
      await browser().createTarget(tabId)
    } catch (error) {
      await tabs.closeTab(chatId, tabId)
      throw Object.assign(notOpened(), { cause: error })
    }
    if (url !== undefined) {
      pageRules.hold(tabId, mayReadIn(await layoutOf(of)), { isWorkedIn: false })
      const refused = await loadInNewTab(browser(), tabId, url)
      if (refused !== undefined) {
        await tabs.closeTab(chatId, tabId)
        throw new CdpRefusal(`${url} did not open: ${refused}`)
      }
      tabs.noteTabCommand(tabId, of)
      tabs.noteBrowserAgentActivity(tabId)
    }
  } finally {
    arrived?.()
  }
  await tabs.noteOpenedTab(chatId, tabId, sessionId)
  tabs.closeTabsOverCap(chatId).catch(capture)
  return { tabId, title: '', url: url ?? BLANK }
}

/** Restores the page of a tab that was unloaded, has crashed or is moving to another window. Returns whether the page is there. */
export async function bringBack({ browser, tabs }: BridgeServices, chatId: string, tabId: string): Promise<boolean> {
  if (browser().getTargetMeta(tabId)) {
    await browser().createTarget(tabId)
    return true
  }
  const url = (await tabs.chatPageTabs(chatId))?.find(({ targetId }) => targetId === tabId)?.url ?? BLANK
  // Without this, the window would load the page too, and the agent's next command would arrive before it.
  const arrived = pageOnItsWay(tabId)
  try {
    const answer = await tabs.askWindow({ action: { action: 'restore', tabId }, askedBy: chatId, group: chatId })
    if (answer?.tabId === undefined) return false
    await browser().createTarget(tabId)
    if (url !== BLANK && browser().getTargetUrl(tabId)?.startsWith(BLANK)) await loadAgain(browser(), tabId, url)
    return true
  } finally {
    arrived()
  }
}
