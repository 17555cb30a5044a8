import type { AppTool } from '../../../../shared/apps/listed-app.ts'
import { readableName } from '../answers/records.ts'

/** Something that agents can do with an app, as named on the app's page. */
export type Capability = {
  name: string
  label: string
  detail?: string
  /** The tool only reads, and needs no arguments. */
  runsAsIs: boolean
}

const DETAIL_LIMIT = 140

/** The first sentence of a tool's description, without Markdown syntax. */
export function firstSentence(description: string): string | undefined {
  const line = description
    .split('\n')
    .map((text) => text.replace(/^[#>*\-\s]+/, '').trim())
    .find(Boolean)
    ?.replace(/[*_`]+/g, '')
  if (!line) return undefined
  const sentence = /^.*?[.!?](?=\s|$)/.exec(line)?.[0] ?? line
  return sentence.length > DETAIL_LIMIT ? `${sentence.slice(0, DETAIL_LIMIT - 1).trimEnd()}…` : sentence
}

/** Divides an app's tools into those that find something and those that change something. Those that run without arguments come first. */
export function capabilitiesOf(tools: readonly AppTool[]): { finds: Capability[]; does: Capability[] } {
  const finds = tools.filter(({ isRead }) => isRead).toSorted(listsFirst)
  return {
    finds: finds.map(capabilityOf).toSorted(browsableFirst),
    does: tools.filter(({ isRead }) => !isRead).map(capabilityOf),
  }
}

function capabilityOf({ description, isRead, name, params }: AppTool): Capability {
  const detail = description && firstSentence(description)
  return { name, label: labelOf(name), ...(detail && { detail }), runsAsIs: isRead && params.every(({ required }) => !required) }
}

/** The label for a tool. One that lists things is named after them. */
export const labelOf = (tool: string): string => readableName(readableName(tool).replace(/^(?:get all|list(?: all)?) (?=.)/i, ''))

const lists = ({ name }: Pick<AppTool, 'name'>) => /(?:^|[^a-z])list(?:$|[^a-z])/i.test(name.replace(/([a-z])([A-Z])/g, '$1_$2'))
const listsFirst = (one: AppTool, other: AppTool) => Number(lists(other)) - Number(lists(one))
const browsableFirst = (one: Capability, other: Capability) => Number(other.runsAsIs) - Number(one.runsAsIs)
