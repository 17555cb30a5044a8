import { createHash, createPublicKey, verify, type KeyObject } from 'node:crypto'
import { extensionIdOf } from '../extension-id.ts'

/** What the store says about an extension's current package. */
export type StorePackage = {
  id: string
  /** The hash of the whole package, in hexadecimal. */
  sha256: string
  url: string
  version: string
}

export type CheckedPackage = {
  /** The zip archive with the extension's files. */
  archive: Uint8Array
  /** The developer's public key (DER), from which the browser derives the extension's id. */
  key: Uint8Array
}

/** The SHA-256 of the public key with which the Chrome Web Store signs its packages. Chromium requires the same one. */
const CHROME_WEB_STORE_KEY = '61f7f2a6bfcf74cd0bc1fe2497cc9b04254c658f79f2145392867ea8366367cf'

const FIXED_BYTES = 12
const FORMAT_VERSION = 3
/** The field numbers in the published format. */
const HEADER = { rsaProofs: 2, ecdsaProofs: 3, signedData: 10_000 }
const PROOF = { publicKey: 1, signature: 2 }
const SIGNED_DATA = { extensionId: 1 }
const ID_BYTES = 16
const SIGNED_FIRST = Buffer.from('CRX3 SignedData\0')

/** Checks a package (CRX3) as Chromium does: it must be the requested one, signed by both its developer and the store. */
export async function verifyPackage(
  bytes: Uint8Array<ArrayBuffer>,
  expected: Pick<StorePackage, 'id' | 'sha256'>,
  storeKey = CHROME_WEB_STORE_KEY,
): Promise<CheckedPackage> {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if ((await sha256(file)) !== expected.sha256.toLowerCase()) throw new Error('the package is not the one the store named')
  if (file.length < FIXED_BYTES || file.toString('latin1', 0, 4) !== 'Cr24' || file.readUInt32LE(4) !== FORMAT_VERSION) {
    throw new Error('the package is not a CRX3 file')
  }
  const headerEnd = FIXED_BYTES + file.readUInt32LE(8)
  if (headerEnd > file.length) throw new Error(MALFORMED)
  const header = readFields(file.subarray(FIXED_BYTES, headerEnd))
  const archive = file.subarray(headerEnd)

  const signedData = header.get(HEADER.signedData)?.[0]
  const idBytes = signedData && readFields(signedData).get(SIGNED_DATA.extensionId)?.[0]
  if (idBytes?.length !== ID_BYTES) throw new Error(MALFORMED)
  if (extensionIdOf(idBytes) !== expected.id) throw new Error("the package is another extension's")

  const length = Buffer.alloc(4)
  length.writeUInt32LE(signedData!.length)
  const signed = Buffer.concat([SIGNED_FIRST, length, signedData!, archive])
  let developerKey: Uint8Array | undefined
  let isFromStore = false
  for (const proof of [...(header.get(HEADER.rsaProofs) ?? []), ...(header.get(HEADER.ecdsaProofs) ?? [])]) {
    const fields = readFields(proof)
    const [key, signature] = [fields.get(PROOF.publicKey)?.[0], fields.get(PROOF.signature)?.[0]]
    if (!key || !signature || !(await holds(signed, key, signature))) throw new Error("the package's signature does not hold")
    const keyHash = createHash('sha256').update(key).digest()
    if (keyHash.subarray(0, ID_BYTES).equals(idBytes)) developerKey = key
    if (keyHash.toString('hex') === storeKey) isFromStore = true
  }
  if (!developerKey) throw new Error("the package is not signed by the extension's developer")
  if (!isFromStore) throw new Error('the package is not signed by the Chrome Web Store')
  return { archive, key: developerKey }
}

/** Hashes off the main thread, which a large package would block. */
const sha256 = async (bytes: Buffer<ArrayBuffer>) => Buffer.from(await crypto.subtle.digest('SHA-256', bytes)).toString('hex')

async function holds(message: Uint8Array, der: Uint8Array, signature: Uint8Array): Promise<boolean> {
  let key: KeyObject
  try {
    key = createPublicKey({ key: Buffer.from(der), format: 'der', type: 'spki' })
  } catch {
    return false
  }
  if (key.asymmetricKeyType !== 'rsa' && key.asymmetricKeyType !== 'ec') return false
  return new Promise((resolve) => verify('sha256', message, key, signature, (error, isValid) => resolve(!error && isValid)))
}

const MALFORMED = "the package's header is malformed"

const LENGTH_DELIMITED = 2
const VARINT_MAX_BYTES = 5

/** The fields of a protobuf message by number, each with its byte strings in order. All fields must be length-delimited. */
export function readFields(message: Uint8Array): Map<number, Uint8Array[]> {
  const fields = new Map<number, Uint8Array[]>()
  let at = 0

  function readVarint(): number {
    let value = 0
    for (let place = 0; place < VARINT_MAX_BYTES; place++) {
      const byte = message[at++]
      if (byte === undefined) break
      // Multiplied, because the fifth group of seven bits would overflow a 32-bit shift.
      value += (byte & 0x7f) * 2 ** (7 * place)
      if (byte < 0x80) return value
    }
    throw new Error(MALFORMED)
  }

  while (at < message.length) {
    const tag = readVarint()
    const length = readVarint()
    if (tag % 8 !== LENGTH_DELIMITED || at + length > message.length) throw new Error(MALFORMED)
    const number = Math.floor(tag / 8)
    fields.set(number, [...(fields.get(number) ?? []), message.subarray(at, (at += length))])
  }
  return fields
}
