import { once } from 'node:events'
import tls from 'node:tls'
import { Worker } from 'node:worker_threads'

/** Reading the system's certificates can take long, for example from a Mac's keychain. */
const READ = `
  const { readFileSync } = require('node:fs')
  const tls = require('node:tls')
  const { parentPort, workerData } = require('node:worker_threads')
  const inFile = (file) => {
    try {
      return readFileSync(file, 'utf8').match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []
    } catch {
      return [] // The variable names a file that is gone.
    }
  }
  const all = [...tls.getCACertificates('default'), ...tls.getCACertificates('system'), ...workerData.flatMap(inFile)]
  parentPort.postMessage([...new Set(all.map((certificate) => certificate.trim()))])
`

/**
 * Makes all encrypted connections of this process trust what the computer trusts, besides the usual authorities. Networks of schools and
 * companies, and some virus scanners, put their own certificate in place of each site's. `files` have more certificates. Returns all that
 * are trusted now.
 */
export async function trustSystemCertificates(files: readonly string[]): Promise<string[]> {
  const worker = new Worker(READ, { eval: true, name: 'certificates', workerData: files })
  const [certificates] = (await once(worker, 'message')) as [string[]]
  tls.setDefaultCACertificates(certificates)
  return certificates
}
