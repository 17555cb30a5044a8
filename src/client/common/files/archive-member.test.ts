import { BlobWriter, TextReader, ZipWriter } from '@zip.js/zip.js'
import { expect, test } from 'vitest'
import { editEach, readOfficePackage } from './archive-member-edits.ts'

async function packageOf(members: Record<string, string>): Promise<string> {
  const writer = new ZipWriter(new BlobWriter('application/zip'), { useWebWorkers: false })
  for (const [name, text] of Object.entries(members)) await writer.add(name, new TextReader(text))
  return `data:application/zip;base64,${Buffer.from(await (await writer.close()).arrayBuffer()).toString('base64')}`
}

const rename = { edit: editEach(/\.rels$/, (_, xml) => xml.replace('old', 'new')), mainPart: /^main\.xml$/ }

test('a document is passed on unchanged, or with only the necessary parts changed', async () => {
  const same = await packageOf({ 'main.xml': 'old', 'a.rels': 'as it should be' })
  const asFetched = new Uint8Array(await (await fetch(same)).arrayBuffer())
  expect((await readOfficePackage({ ...rename, url: same })).bytes).toEqual(asFetched)

  const { bytes, sizes } = await readOfficePackage({ ...rename, url: await packageOf({ 'main.xml': 'old', 'a.rels': 'old' }) })
  const text = new TextDecoder().decode(bytes)
  expect([text.includes('new'), text.includes('old'), sizes.get('a.rels')]).toEqual([true, true, 3])
})

test('a document is read although its parts’ own headers describe their names otherwise than its list, as some programs write it', async () => {
  const [type, data] = (await packageOf({ 'main.xml': 'Words' })).split(',')
  const bytes = Buffer.from(data, 'base64')
  for (let at = bytes.indexOf('PK\u0003\u0004'); at >= 0; at = bytes.indexOf('PK\u0003\u0004', at + 1)) bytes[at + 7] ^= 0x08
  const url = `${type},${bytes.toString('base64')}`
  expect((await readOfficePackage({ ...rename, url })).sizes.get('main.xml')).toBe(5)
})

test('a file of another kind, or one that unpacks to gigabytes, is refused before any of it is drawn', async () => {
  await expect(readOfficePackage({ ...rename, url: await packageOf({ 'other.xml': '' }) })).rejects.toThrow('no document')
  const bomb = await packageOf({ 'main.xml': '', 'sheet.xml': ' '.repeat(1_000_000) })
  await expect(readOfficePackage({ ...rename, maxUnpackedBytes: 100_000, url: bomb })).rejects.toThrow('more than can be shown')
})
