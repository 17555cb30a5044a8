import type { PageNotes, ReadPage, RunOnTabs } from '../services.ts'
import { TAB_LIST_ARGS } from './only-tab.ts'

/** Waits for the document, in case the change started a load. */
const WAIT_ARGS = ['wait', '--load', 'domcontentloaded']
/** Only what changed since the program last looked at the tab. */
const SNAPSHOT_ARGS = ['snapshot', '-i', '--delta']

/**
 * Reads the page as an invocation left it: its controls, and what it announced meanwhile. `run` returns output that the agent may read, and
 * `takeNews` what the page did by itself.
 */
export function createPageReader(
  run: RunOnTabs,
  { activeTab, liveRegionsArgs, liveRegionText }: Pick<PageNotes, 'activeTab' | 'liveRegionsArgs' | 'liveRegionText'>,
  takeNews: () => string[],
): ReadPage {
  const read: ReadPage = async ({ messages, signal, snapshot }) => {
    const readMessages = async () => {
      if (!messages) return {}
      const { exitCode, stdout } = await run(liveRegionsArgs(messages.settleMs), signal)
      return liveRegionText(exitCode === 0 ? stdout : '', messages)
    }
    if (!snapshot) return { ...(await readMessages()), snapshot: '' }
    await run(WAIT_ARGS, signal)
    const seen = await run(SNAPSHOT_ARGS, signal)
    if (seen.exitCode !== 0) return undefined
    const [tabs, said] = await Promise.all([run(TAB_LIST_ARGS, signal), readMessages()])
    return { ...said, ...(tabs.exitCode === 0 && activeTab(tabs.stdout)), snapshot: seen.stdout }
  }
  return async (asked) => {
    const page = await read(asked)
    const news = takeNews()
    return news.length ? { snapshot: '', ...page, said: [...(page?.said ? [page.said] : []), ...news].join('\n') } : page
  }
}
