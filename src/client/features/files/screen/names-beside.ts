import { decodedSegment } from '../../../../shared/screens/address.ts'

/** Where Markdown and pages lead: links, pictures, scripts and styles. */
const TARGET = /\]\(\s*(?:<([^>\n]+)>|([^)\s]+))|\b(?:src|href|poster)\s*=\s*(?:"([^"]+)"|'([^']+)')/g

/** The files and folders in a text's own folder to which it leads. They may not exist. A repository isn't part of what a text shows. */
export function namesBeside(text: string): string[] {
  const names = Array.from(text.matchAll(TARGET), (found) => {
    const target = found.slice(1).find((each) => each !== undefined) ?? ''
    if (/^(?:[a-z][a-z\d+.-]*:|[/\\#?])/i.test(target)) return ''
    const [name] = target.replace(/^(?:\.\/)+/, '').split(/[/?#]/)
    return decodedSegment(name)
  })
  return Array.from(new Set(names)).filter((name) => !['', '.', '..', '.git'].includes(name.toLowerCase()) && !/[/\\]/.test(name))
}
