import { APP_CATEGORIES } from '../../../../src/shared/apps/categories.ts'
import type { SessionRole } from '../../../shell/contracts.ts'
import { getAppCatalog } from '../../directory/directory.ts'
import type { AppCatalogEntry } from '../../directory/entry.ts'
import { findServicesByMeaning } from '../../directory/search-by-meaning.ts'
import { searchDirectory } from '../../directory/search.ts'
import { catalogWayIn, type WayIn } from '../../directory/way-in.ts'
import { APP_COMMAND, APPS_ARE_THE_CHATS } from '../words.ts'

const CATALOG_DETAIL_LIMIT = 5
const SLUG_WIDTH = 17
const LABEL_WIDTH = 9

function labelOf(way: WayIn): string {
  switch (way.kind) {
    case 'mcp':
      return way.auth === undefined ? 'mcp' : way.auth === 'none' ? 'mcp:open' : 'mcp:key'
    case 'api':
      return way.auth === 'oauth' ? 'api' : 'api:key'
    case 'local':
      return 'mcp:local'
    case 'mac-app':
    case 'web':
      return way.kind
  }
}

const summarizeCatalogEntry = (entry: AppCatalogEntry): string =>
  `  ${entry.slug.padEnd(SLUG_WIDTH)} ${labelOf(catalogWayIn(entry)).padEnd(LABEL_WIDTH)} ${entry.tagline}`

/** Describes a service and how it is reached. A chat also gets the command that sets it up. */
function describeCatalogEntry(entry: AppCatalogEntry, role: SessionRole): string {
  const way = catalogWayIn(entry)
  return [
    `${entry.slug}: ${entry.name} (${entry.domain})`,
    entry.description,
    `Reached ${reachOf(way)}.`,
    ...(role === 'chat' ? [`Set it up: \`${APP_COMMAND} new ${entry.slug}\`, then ask with connect_app.`] : []),
  ].join('\n')
}

function reachOf(way: WayIn): string {
  const key = 'keyPage' in way && way.keyPage ? `, with a key from ${way.keyPage}` : ''
  switch (way.kind) {
    case 'mcp':
      return `through its MCP server at ${way.endpoint}${way.auth === undefined ? ', where the user signs in' : way.auth === 'none' ? ', without a sign-in' : key}`
    case 'api':
      return `through its API at ${way.endpoint}${way.auth === 'oauth' ? ', where the user signs in' : key}`
    case 'local':
      return `by a server that runs on this computer, the ${way.runtime === 'node' ? 'npm' : 'PyPI'} package ${way.package}${key}`
    case 'mac-app':
      return `by ${way.name} on this Mac`
    case 'web':
      return `on the web at ${way.url}: the user signs in there, and a task works in its pages`
  }
}

/** The output of `catalog`: all services by category, those that match the words, or those that the words may mean. */
export async function runCatalog(typed: string, role: SessionRole, signal?: AbortSignal): Promise<string> {
  const words = typed.trim()
  const found = searchDirectory(getAppCatalog(), words)
  if (!words) return everything(found)
  if (!found.length) {
    const meant = await findServicesByMeaning(words, { surface: 'agent', signal })
    if (meant.length)
      return `Nothing in the directory is called "${words}". By what it is for, these may be what is meant, most likely first; ask the user which before setting one up unless one plainly fits.\n\n${meant.map((entry) => describeCatalogEntry(entry, role)).join('\n\n')}`
    return role === 'task' ? `Nothing in the directory matches "${words}". ${APPS_ARE_THE_CHATS}` : byHand(words)
  }
  const more = found.slice(CATALOG_DETAIL_LIMIT)
  return [
    ...found.slice(0, CATALOG_DETAIL_LIMIT).map((entry) => describeCatalogEntry(entry, role)),
    ...(more.length ? [`${more.length} more match "${words}":\n${more.map(summarizeCatalogEntry).join('\n')}`] : []),
  ].join('\n\n')
}

function everything(entries: readonly AppCatalogEntry[]): string {
  const groups = APP_CATEGORIES.flatMap(({ id, label }) => {
    const lines = entries.filter(({ category }) => category === id).map(summarizeCatalogEntry)
    return lines.length ? [`${label}\n${lines.join('\n')}`] : []
  })
  return `${entries.length} services, by category, most used first. \`${APP_COMMAND} catalog <words>\` for what one is, how it is reached, and the line that sets it up.\n\n${groups.join('\n\n')}`
}

const byHand = (words: string) =>
  `Nothing in the directory matches "${words}". Set it up by hand. For a service you do not know, look up what this command can actually take, not a manifest shape of your own: the service's MCP endpoint if it has one, otherwise its API base URL, one cheap GET that proves a key, and which of oauth, bearer, basic, basic:<user>, header:<Name>, query:<param>, or none the key rides in -- those words, not a scheme of its own. Then \`${APP_COMMAND} new\`.`
