import { toolsOfMacApp } from '../mac-apps/mac-apps.ts'
import type { AppInfo, AppManifest } from '../../../src/shared/apps/manifest.ts'
import type { AppCatalogEntry } from '../directory/entry.ts'
import { catalogEntryForApp } from '../directory/lookup.ts'
import { macAppOf, type MacApp } from '../../base/mac/mac-apps.ts'

/** Questions for the agent to answer in the guide of an API that the directory doesn't describe. */
export const GUIDE_PROMPTS = {
  purpose: 'What is this service for, and what does the user do with it?',
  endpoints: 'Which endpoints do what the user needs, with which parameters, and what do they answer?',
  conventions: 'How does it page, filter, spell dates and ids, limit requests, and report errors?',
} as const

/** The prompts that the agent hasn't answered yet. */
export const guidePlaceholdersLeft = (guide: string): string[] => Object.values(GUIDE_PROMPTS).filter((prompt) => guide.includes(prompt))

/** Whether agents don't know yet how the app is used. A server describes its own tools, but nothing else describes an API. */
export const isGuideOpen = ({ type }: AppManifest, guide: string): boolean =>
  guidePlaceholdersLeft(guide).length > 0 || (type === 'api' && !guide.trim())

/** The guide that an app starts with, from what the directory knows about its service. */
export async function guideSkeleton(manifest: AppManifest, entry?: AppCatalogEntry, slug = '<slug>'): Promise<string> {
  const macApp = macAppOf(manifest)
  if (macApp) return `${await macAppGuide(macApp, slug)}\n`
  if (manifest.type !== 'api') return toolsGuide(manifest, entry)
  const { conventions, endpoints } = entry?.apiGuide ?? {}
  return `${[
    entry?.description ?? GUIDE_PROMPTS.purpose,
    `Reached through its API at ${manifest.url}: \`tesselwick app request <slug> GET /path\`.`,
    '## Endpoints',
    endpoints ?? GUIDE_PROMPTS.endpoints,
    '## Conventions',
    conventions ?? GUIDE_PROMPTS.conventions,
  ].join('\n\n')}\n`
}

const toolsGuide = (manifest: Exclude<AppManifest, { type: 'api' }>, entry?: AppCatalogEntry) =>
  `${entry ? `${entry.description}\n\n` : ''}${reachOf(manifest)}\n`

/**
 * Whether a server's app still has only its first guide, which says what the service is and how tools are called. Agents know that about
 * all such apps.
 */
export function isFirstGuide({ manifest, slug }: Pick<AppInfo, 'manifest' | 'slug'>, guide: string): boolean {
  const isServer = manifest.type === 'mcp' || (manifest.type === 'mcp-local' && manifest.runtime !== 'bundled')
  return isServer && guide.trim() === toolsGuide(manifest, catalogEntryForApp(slug, manifest)).trim()
}

/** Whether anybody has written to the guide that an app of any kind starts with. */
export const isGuideWritten = async ({ manifest, slug }: Pick<AppInfo, 'manifest' | 'slug'>, guide: string): Promise<boolean> =>
  guide.trim() !== (await guideSkeleton(manifest, catalogEntryForApp(slug, manifest), slug)).trim()

const TOOL_LINE = "`tesselwick app tools <slug>` lists what it can do, `tesselwick app call <slug> <tool> '<json>'` runs one."

function reachOf(manifest: Exclude<AppManifest, { type: 'api' }>): string {
  switch (manifest.type) {
    case 'mcp-local':
      return `Runs on this machine from the ${manifest.runtime === 'node' ? 'npm' : 'PyPI'} package ${manifest.package}: ${TOOL_LINE}`
    case 'mcp':
      return `Reached through its MCP server at ${manifest.url}: ${TOOL_LINE}`
    case 'web':
      return `Worked on the web at ${manifest.url}, where the user signs in in Tesselwick's browser: a task opens the site in a tab and works there. No \`tesselwick app\` call or request reaches it.`
  }
}

/** The complete guide of a Mac app, made from the descriptions of its tools. */
async function macAppGuide(app: MacApp, slug: string): Promise<string> {
  const { about, name } = app
  const lines = (await toolsOfMacApp(app)).map((tool) => {
    const args = tool.args.map((arg) => (arg.optional ? `${arg.name}?` : arg.name))
    return `- ${tool.name}(${args.join(', ')}): ${tool.description}`
  })
  return [
    about,
    `\`tesselwick app call ${slug} <tool> '<json>'\` runs a tool, and \`tesselwick app tool ${slug} <tool>\` shows the JSON it takes.`,
    lines.join('\n'),
    `The first time a chat uses ${name}, macOS may ask the person. Exit code 2 means macOS keeps Tesselwick out of ${name}: the person now sees a card that lets them change it, and their answer wakes you, so stop there and say what you're waiting for.`,
  ].join('\n\n')
}
