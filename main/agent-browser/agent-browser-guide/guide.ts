import path from 'node:path'
import { splitFrontMatter } from '@tesselwick/shared/split-front-matter.ts'
import { readdir, readFile } from '../../base/files/own-data.ts'
import { scriptSurfaceOpen } from '../../shell/launch/script-channel.ts'
import { agentBrowserCoreDocuments } from '../program/binary.ts'
import { FROM_A_SCRIPT, rarerCases, TESSELWICK_ADDENDUM } from './addendum.ts'

/** A page that the guide links to by path. */
type Reference = { path: string; text: string }

/** The guide from which an agent learns the command: how this app differs, then the program's own guide. `full` appends all references. */
export async function agentBrowserGuide(full = false): Promise<string> {
  const core = await readFile(path.join(agentBrowserCoreDocuments(), 'SKILL.md'), 'utf8')
  const parts = [TESSELWICK_ADDENDUM, ...(scriptSurfaceOpen() ? [FROM_A_SCRIPT] : []), '---', splitFrontMatter(core).body.trimStart()]
  const references = full ? await allReferences() : []
  return parts.join('\n\n') + references.map(({ path: at, text }) => `\n---\n\n<!-- ${at} -->\n\n${text}\n`).join('')
}

/** The app's own page comes first, then those of the program's release. */
async function allReferences(): Promise<Reference[]> {
  const documents = agentBrowserCoreDocuments()
  const folders = await Promise.all(
    ['references', 'templates'].map(async (folder) =>
      (await readdir(path.join(documents, folder))).toSorted().map((name) => `${folder}/${name}`),
    ),
  )
  const released = folders.flat().map(async (at) => ({ path: at, text: await readFile(path.join(documents, at), 'utf8') }))
  return [{ path: 'references/tesselwick.md', text: rarerCases() }, ...(await Promise.all(released))]
}

/** Finds references by path, by file name or by the first words of either, and prints them as the program does. */
export async function agentBrowserReferences(names: readonly string[]): Promise<{ text: string } | { error: string }> {
  const all = await allReferences()
  const named = new Set<Reference>()
  for (const given of names) {
    const name = given.replace(/^\.\//, '')
    const found = all.find(({ path: at }) => [at, path.posix.basename(at), path.posix.basename(at).replace(/\..*$/, '')].includes(name))
    if (!found) return { error: `Reference not found: ${name}. Available here: ${all.map(({ path: at }) => at).join(', ')}` }
    named.add(found)
  }
  const [first, ...others] = named
  if (!others.length) return { text: `${first.text}\n` }
  return { text: Array.from(named, ({ path: at, text }) => `--- ${at} ---\n\n${text}\n`).join('\n') }
}
