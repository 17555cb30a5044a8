import { z } from 'zod'
import { JSON_FLAG } from './words.ts'
import { parseAgentBrowserArgs } from './invocation.ts'
import { programTabId, tabIdOfProgram } from '../tab-ids.ts'

export const TAB_LIST_ARGS = ['tab', 'list', JSON_FLAG]

/** The program refuses to close the last tab. */
export const isLastTabRefusal = (output: string): boolean => output.includes('Cannot close the last tab')

const TabSchema = z.object({ active: z.boolean().optional(), tabId: z.string().optional(), targetId: z.string() })
const TabListSchema = z.object({ data: z.object({ tabs: z.array(TabSchema) }) })

/** The id of the only open tab, if the `tab close` means that one. */
export function onlyTabToClose(args: readonly string[], tabListJson: string): string | undefined {
  const { subArgs } = parseAgentBrowserArgs(args)
  const [subcommand, action, named] = subArgs.map(({ value }) => value) as (string | undefined)[]
  if (subcommand !== 'tab' || action !== 'close') return undefined
  const [only, ...others] = tabsIn(tabListJson)
  if (!only || others.length) return undefined
  const isMeant = named === undefined || named === only.tabId || programTabId(named) === programTabId(only.targetId)
  return isMeant ? tabIdOfProgram(only.targetId) : undefined
}

/**
 * The tab in which a session goes on after closing its own: the latest of those that it used. Undefined while it still has a current tab.
 */
export function tabToGoOnIn(tabListJson: string, used: readonly string[]): string | undefined {
  const tabs = tabsIn(tabListJson)
  return tabs.some(({ active }) => active)
    ? undefined
    : used.find((id) => tabs.some(({ targetId }) => programTabId(targetId) === programTabId(id)))
}

/** The tab in which the session works. */
export function currentTab(tabListJson: string): string | undefined {
  const current = tabsIn(tabListJson).find(({ active }) => active)
  return current && tabIdOfProgram(current.targetId)
}

function tabsIn(json: string) {
  try {
    return TabListSchema.parse(JSON.parse(json)).data.tabs
  } catch {
    return [] // The program failed, or its output has another format.
  }
}

/** The program's own output for a closed tab. */
export function tabClosedOutput(args: readonly string[], tabId: string): string {
  const json = parseAgentBrowserArgs(args).globalFlags.findLast(({ name }) => name === JSON_FLAG)
  if (!json || json.value === 'false') return `✓ Tab [${tabId}] closed\n`
  return `${JSON.stringify({ data: { closed: true, tabId, targetId: tabId }, error: null, success: true })}\n`
}
