import { applyEdits, findNodeAtLocation, modify, parseTree } from 'jsonc-parser'
import { detectIndent } from '../../code-editor/detect-indent.ts'
import { linkedElementIds, sameElement, valueText, type ImageFile, type ImageFiles, type SceneElement } from './element.ts'
import { byId, type Entry, type Scene } from './read.ts'
import { changedSettings, type SceneSettings } from './settings.ts'
import { elementSpans } from './spans.ts'

/** The current canvas, including deleted elements. */
export type DrawnScene = { elements: readonly SceneElement[]; files: ImageFiles; settings: SceneSettings }

const EMPTY_FILE = `{
  "type": "excalidraw",
  "version": 2,
  "source": "Tesselwick",
  "elements": [],
  "appState": {},
  "files": {}
}
`

/** The text to save for a canvas: the file's text, rewritten only where the person changed something. */
export function sceneText(disk: Scene, drawn: DrawnScene): string {
  const settings = Object.entries(changedSettings(disk.settings, drawn.settings))
  const list = changedList(disk, drawn.elements)
  const files = newFiles(disk, drawn)
  if (!list && !settings.length && !files.length) return disk.text
  const unit = indentOf(disk.text)
  let text = disk.text.trim() ? disk.text : EMPTY_FILE
  // The list goes first, because its entries are located by their positions in the text.
  if (list) text = withList(text, list(text, unit))
  for (const [name, value] of settings) text = withMember(text, ['appState', name], value)
  return files.length ? addFiles(text, files, unit) : text
}

const indentOf = (text: string): string => {
  const indent = detectIndent(text)
  return typeof indent === 'string' ? indent : ' '.repeat(indent)
}

/** Pictures that elements on the canvas use and the file doesn't have. Unused ones are left out. */
function newFiles(disk: Scene, { elements, files }: DrawnScene): ImageFile[] {
  const shown = new Set(elements.flatMap(({ fileId, isDeleted }) => (typeof fileId === 'string' && !isDeleted ? fileId : [])))
  return Array.from(shown).flatMap((id) => (disk.files[id] ? [] : (files[id] ?? [])))
}

/** Returns a function that writes the file's list of elements, or undefined if the list stays as it is. */
function changedList(disk: Scene, drawn: readonly SceneElement[]): ((text: string, unit: string) => string) | undefined {
  const [onDisk, onCanvas] = [byId(disk.elements), byId(drawn)]
  const live = drawn.filter(({ isDeleted }) => !isDeleted)
  const isChanged = (element: SceneElement) => {
    const before = onDisk.get(element.id)
    return !before || !sameElement(before, element)
  }
  const changed = new Set(live.filter(isChanged).map(({ id }) => id))
  // An element without an id in the file gets one if a changed element refers to it.
  for (const element of live)
    if (changed.has(element.id))
      for (const id of linkedElementIds(element)) if (onDisk.has(id) && !disk.ownIds.has(id) && isLive(onCanvas.get(id))) changed.add(id)

  /** Keep entries that the canvas never had. */
  const stays = ({ id }: Entry) => id === undefined || !onDisk.has(id) || isLive(onCanvas.get(id))
  const entries = disk.entries.map((entry, at) => ({ ...entry, at })).filter(stays)
  const written = new Set(entries.map(({ id }) => id))
  const order = live.filter(({ id }) => written.has(id)).map(({ id }) => id)
  const inOrder = new Set(order)
  const isReordered = entries.flatMap(({ id }) => (id !== undefined && inOrder.has(id) ? id : [])).some((id, index) => id !== order[index])
  if (!changed.size && !isReordered && entries.length === disk.entries.length) return undefined

  return (text, unit) => {
    const style = styleOf(disk, text, unit)
    const sources = new Map(disk.entries.map((entry) => [entry.id, entry]))
    const textOf = (id: string) => {
      const entry = sources.get(id)
      const source = entry && disk.text.slice(entry.from, entry.to)
      const now = onCanvas.get(id)
      if (source !== undefined && !(now && changed.has(id))) return source
      return now ? style.write(changedElement(source, onDisk.get(id), now)) : ''
    }
    // Elements that are new to the file go behind the element that they follow on the canvas.
    const first: string[] = []
    const behind = new Map<string, string[]>()
    let following = first
    for (const { id } of live) {
      if (inOrder.has(id)) behind.set(id, (following = []))
      else following.push(id)
    }
    const result: { text: string; at?: number }[] = first.map((id) => ({ text: textOf(id) }))
    let placed = 0
    for (const { at, from, id: there, to } of entries) {
      const id = there !== undefined && inOrder.has(there) ? order[placed++] : undefined
      result.push({ text: id === undefined ? disk.text.slice(from, to) : textOf(id), at })
      for (const added of (id !== undefined && behind.get(id)) || []) result.push({ text: textOf(added) })
    }
    return style.join(result)
  }
}

const isLive = (element: SceneElement | undefined) => element !== undefined && !element.isDeleted

/** The element as written in the file, updated with what changed on the canvas. */
function changedElement(source: string | undefined, before: SceneElement | undefined, now: SceneElement): Record<string, unknown> {
  if (source === undefined || !before) return now
  const written: Record<string, unknown> = JSON.parse(source)
  for (const name of new Set([...Object.keys(before), ...Object.keys(now)])) {
    if (valueText(before[name]) === valueText(now[name])) continue
    if (name in now) written[name] = now[name]
    else delete written[name]
  }
  const { id, updated, version, versionNonce } = now
  return Object.assign(written, { id, updated, version, versionNonce })
}

/** How the file formats its list of elements. */
function styleOf({ entries, text: before }: Scene, text: string, unit: string) {
  const isSpread = text.trim().includes('\n')
  const [head, second] = entries
  const last = entries.at(-1)
  const list = elementSpans(text)?.list
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const lead = head && list ? before.slice(list.from + 1, head.from) : isSpread ? lineBreak + unit.repeat(2) : ''
  const end = last && list ? before.slice(last.to, list.to - 1) : isSpread ? lineBreak + unit : ''
  const gap = head && second ? before.slice(head.to, second.from) : `,${lead}`
  const indent = /[^\r\n]*$/.exec(lead)?.[0] ?? ''
  const isElementSpread = head ? before.slice(head.from, head.to).includes('\n') : isSpread
  return {
    write: (element: unknown) =>
      isElementSpread ? JSON.stringify(element, null, unit).replaceAll('\n', lineBreak + indent) : JSON.stringify(element),
    join(parts: readonly { text: string; at?: number }[]) {
      if (!parts.length) return '[]'
      const joined = parts.map((part, index) => {
        const next = parts[index + 1]
        if (!next) return part.text
        const [from, to] = [part.at, next.at].map((at) => (at === undefined ? undefined : entries[at]))
        const isAsBefore = from && to && next.at === (part.at ?? 0) + 1
        return part.text + (isAsBefore ? before.slice(from.to, to.from) : gap)
      })
      return `[${lead}${joined.join('')}${end}]`
    },
  }
}

function withList(text: string, list: string): string {
  const place = elementSpans(text)?.list
  return place ? text.slice(0, place.from) + list + text.slice(place.to) : withMember(text, ['elements'], JSON.parse(list))
}

function withMember(text: string, path: string[], value: unknown): string {
  const tree = parseTree(text)
  const holder = tree && path.length > 1 ? findNodeAtLocation(tree, path.slice(0, -1)) : undefined
  // If something other than an object is in the place of the settings, replace it.
  const [to, put] = holder && holder.type !== 'object' ? [path.slice(0, -1), { [path.at(-1) ?? '']: value }] : [path, value]
  const indent = detectIndent(text)
  const formattingOptions = {
    insertSpaces: indent !== '\t',
    tabSize: indent === '\t' ? 1 : indent,
    eol: text.includes('\r\n') ? '\r\n' : '\n',
  }
  return applyEdits(text, modify(text, to, put, { formattingOptions }))
}

/** Adds pictures to the `files` object in a drawing's text. */
function addFiles(text: string, files: readonly ImageFile[], unit: string): string {
  const root = parseTree(text)
  if (root?.type !== 'object') return text
  const entries = files
    .map(
      (file) => `${unit.repeat(2)}${JSON.stringify(file.id)}: ${JSON.stringify(file, null, unit).replaceAll('\n', `\n${unit.repeat(2)}`)}`,
    )
    .join(',\n')
  const into = findNodeAtLocation(root, ['files'])
  const place = into?.type === 'object' ? into : root
  const close = place.offset + place.length - 1
  const [before, after] = [text.slice(0, close).trimEnd(), text.slice(close)]
  const comma = place.children?.length ? ',' : ''
  if (place === into) return `${before}${comma}\n${entries}\n${unit}${after}`
  return `${before}${comma}\n${unit}"files": {\n${entries}\n${unit}}\n${after}`
}
