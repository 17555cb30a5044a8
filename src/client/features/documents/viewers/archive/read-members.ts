import type { ArchiveMember } from './archive-tree.ts'

// A zip lists its members at its end, so an archive of any size can be listed from a small part of it. The library that unpacks archives
// does so much work for each member that 50,000 of them take seconds.

const END = { signature: 0x06054b50, bytes: 22, longestNote: 0xffff }
const LARGE_END_PLACE = { signature: 0x07064b50, bytes: 20 }
const LARGE_END = { signature: 0x06064b50, bytes: 56 }
const MEMBER = { signature: 0x02014b50, bytes: 46 }
const LARGE_FIELD = 1
const IS_LARGE = 0xffffffff
const NAME_IS_UTF8 = 0x800

const MAX_LIST_BYTES = 128 * 1024 * 1024
/** Limits the names of files and of their folders: a list of a few bytes can ask for billions. */
const MAX_NAMES = 1_000_000

type ArchiveListing = { members: ArchiveMember[]; /** The archive has more members than were read. */ isCut: boolean }
type ReadPart = (start: number, end: number) => Promise<Uint8Array>

/** Lists the files in the zip at an address. Rejects if it isn't a zip. */
export async function readArchive(url: string, signal: AbortSignal): Promise<ArchiveListing> {
  const { headers, ok, status } = await fetch(url, { method: 'HEAD', signal })
  if (!ok) throw new Error(`The archive was not read: ${status}`)
  return readMembers(Number(headers.get('content-length')), async (start, end) => {
    if (end <= start) return new Uint8Array()
    const part = await fetch(url, { headers: { range: `bytes=${start}-${end - 1}` }, signal })
    if (part.status !== 206) throw new Error(`A part of the archive was not read: ${part.status}`)
    return new Uint8Array(await part.arrayBuffer())
  })
}

export async function readMembers(size: number, read: ReadPart): Promise<ArchiveListing> {
  const tailStart = Math.max(0, size - END.bytes - END.longestNote)
  const tail = viewOf(await read(tailStart, size))
  let at = tail.byteLength - END.bytes
  while (at >= 0 && tail.getUint32(at, true) !== END.signature) at--
  if (at < 0) throw new Error('This isn’t a zip archive.')
  let listBytes = tail.getUint32(at + 12, true)
  let listEnd = tailStart + at
  const place = at - LARGE_END_PLACE.bytes
  if (place >= 0 && tail.getUint32(place, true) === LARGE_END_PLACE.signature) {
    const start = Number(tail.getBigUint64(place + 8, true))
    const end = viewOf(await read(start, Math.min(size, start + LARGE_END.bytes)))
    if (end.byteLength < LARGE_END.bytes || end.getUint32(0, true) !== LARGE_END.signature) throw new Error('The archive’s end is damaged.')
    listBytes = Number(end.getBigUint64(40, true))
    listEnd = start
  }
  // Find the list by its end, not by the offset that the archive names: a self-extracting archive begins with a program.
  if (listBytes > Math.min(listEnd, MAX_LIST_BYTES)) throw new Error('The archive’s list is damaged, or too long.')
  return membersIn(await read(listEnd - listBytes, listEnd))
}

function membersIn(list: Uint8Array): ArchiveListing {
  const view = viewOf(list)
  const members: ArchiveMember[] = []
  let names = 0
  let at = 0
  while (at + MEMBER.bytes <= list.length && view.getUint32(at, true) === MEMBER.signature) {
    const nameEnd = at + MEMBER.bytes + view.getUint16(at + 28, true)
    const extraEnd = nameEnd + view.getUint16(at + 30, true)
    if (extraEnd > list.length) throw new Error('The archive’s list is damaged.')
    const filename = textOf(list.subarray(at + MEMBER.bytes, nameEnd), (view.getUint16(at + 8, true) & NAME_IS_UTF8) !== 0)
    // Folders are derived from the paths of their files.
    if (!filename.endsWith('/')) {
      names += filename.split('/').length
      if (names > MAX_NAMES) return { members, isCut: true }
      const bytes = view.getUint32(at + 24, true)
      members.push({ filename, uncompressedSize: bytes === IS_LARGE ? largeSizeIn(view, nameEnd, extraEnd) : bytes })
    }
    at = extraEnd + view.getUint16(at + 32, true)
  }
  return { members, isCut: false }
}

/** A size beyond 4 GB comes first in an extra field. */
function largeSizeIn(view: DataView, from: number, end: number): number {
  for (let at = from; at + 12 <= end; at += 4 + view.getUint16(at + 2, true))
    if (view.getUint16(at, true) === LARGE_FIELD) return Number(view.getBigUint64(at + 4, true))
  return IS_LARGE
}

const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
const utf8 = new TextDecoder('utf-8', { ignoreBOM: true })
const strictUtf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
/** The upper half of code page 437, the original encoding of names in a zip. */
const OLD_LETTERS =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0'

function textOf(name: Uint8Array, isUtf8: boolean): string {
  if (isUtf8) return utf8.decode(name)
  try {
    // Many programs write UTF-8 without setting the flag for it.
    return strictUtf8.decode(name)
  } catch {
    return Array.from(name, (byte) => (byte < 128 ? String.fromCharCode(byte) : OLD_LETTERS[byte - 128])).join('')
  }
}
