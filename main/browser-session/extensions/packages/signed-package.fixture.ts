/*
 * Builds CRX3 packages byte by byte for the tests, together with the description that a store
 * would give of them. `makePackage` zips the files, signs the archive with each signer's key and
 * wraps the proofs in a header. The smaller encoders are exported too, so that tests can assemble
 * malformed files. The keys are generated once per load, so ids and hashes differ between runs and
 * must be derived from them.
 */
import { createHash, generateKeyPairSync, sign, type KeyObject } from 'node:crypto'
import { TextReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js'
import { extensionIdOf } from '../extension-id.ts'
import type { StorePackage } from './verify-package.ts'

// Packages like those of the store, made by the test with its own keys.

type Signer = { privateKey: KeyObject; publicKey: KeyObject }

/**
 * One RSA and one EC key, so an ordinary package fills both proof lists of the header.
 */
export const developer: Signer = generateKeyPairSync('rsa', { modulusLength: 2048 })
export const store: Signer = generateKeyPairSync('ec', { namedCurve: 'prime256v1' })

export const derOf = ({ publicKey }: Signer) => publicKey.export({ type: 'spki', format: 'der' })
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest()
/**
 * An extension's id is the first 16 bytes of the SHA-256 of its developer's public key.
 */
const idBytesOf = (signer: Signer) => sha256(derOf(signer)).subarray(0, 16)
export const idOf = (signer: Signer) => extensionIdOf(idBytesOf(signer))

export const storeKey = sha256(derOf(store)).toString('hex')

export type Making = {
  /** Texts by their path in the archive. A path that ends with "/" is a folder. */
  files: Record<string, string>
  owner?: Signer
  /**
   * Defaults to the owner and the store. Their order is kept within each proof list.
   */
  signers?: Signer[]
  idBytes?: Uint8Array
  /** Replaces the signature of one proof. */
  spoil?: Signer
}

export async function makePackage(making: Making): Promise<{ bytes: Uint8Array<ArrayBuffer>; named: StorePackage }> {
  const { files, owner = developer, signers = [owner, store], idBytes = idBytesOf(owner), spoil } = making
  const writer = new ZipWriter(new Uint8ArrayWriter(), { useWebWorkers: false })
  for (const [name, text] of Object.entries(files)) {
    await writer.add(name, name.endsWith('/') ? undefined : new TextReader(text), { directory: name.endsWith('/') })
  }
  const archive = await writer.close()
  const signedData = field(1, idBytes)
  // Must match byte for byte what `verifyPackage` puts together again: the prefix with its zero
  // byte, the length in little-endian, the signed data, then the archive.
  const signed = Buffer.concat([Buffer.from('CRX3 SignedData\0'), uint32(signedData.length), signedData, archive])
  const proofs = signers.map((signer) => {
    const signature = sign('sha256', signed, signer.privateKey)
    // Flips one bit of the last byte, so the proof keeps its form and only the signature check can
    // fail.
    if (signer === spoil) signature.writeUInt8(signature.at(-1)! ^ 1, signature.length - 1)
    return field(signer.publicKey.asymmetricKeyType === 'rsa' ? 2 : 3, Buffer.concat([field(1, derOf(signer)), field(2, signature)]))
  })
  const bytes = packageOf(Buffer.concat([...proofs, field(10_000, signedData)]), archive)
  return { bytes, named: namedAs(bytes, idOf(owner)) }
}

/**
 * `headerLength` can be set apart from the real length, to make a header that claims to go past
 * the end.
 */
export const packageOf = (header: Uint8Array, archive: Uint8Array, { format = 3, headerLength = header.length } = {}) =>
  new Uint8Array(Buffer.concat([Buffer.from('Cr24'), uint32(format), uint32(headerLength), header, archive]))

/** What the store says about a package. */
export const namedAs = (bytes: Uint8Array, id: string): StorePackage => ({
  id,
  sha256: sha256(bytes).toString('hex').toUpperCase(),
  url: `https://store.test/${id}.crx`,
  version: '1.0',
})

/**
 * The tag holds number and wire type: field 1 with 16 bytes starts with 10 (1 * 8 + 2), then 16.
 */
export const field = (number: number, bytes: Uint8Array, wireType = 2) =>
  Buffer.concat([varint(number * 8 + wireType), varint(bytes.length), bytes])

/**
 * Seven bits per byte, lowest first: 300 becomes 0xac, 0x02. The shift must be unsigned, as tags
 * can exceed 2 ** 31.
 */
function varint(value: number): Buffer {
  return value < 0x80 ? Buffer.from([value]) : Buffer.concat([Buffer.from([(value & 0x7f) | 0x80]), varint(value >>> 7)])
}

function uint32(value: number) {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
