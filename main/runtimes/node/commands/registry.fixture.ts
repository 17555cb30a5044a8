import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { onTestFinished } from 'vitest'

type ServedPackage = { name: string; manifest?: Record<string, unknown>; files: Record<string, string>; released?: Date }

/** Serves version 1.0.0 of some packages from a registry on this computer, for one test. Returns its address. */
export async function serveRegistry(
  folder: string,
  write: (file: string, text: string) => string,
  packages: ServedPackage[],
): Promise<string> {
  const archives = new Map<string, Buffer>()
  const manifests = new Map<string, object>()
  const times = new Map<string, string>()
  for (const { files, manifest, name, released = new Date(2020, 0) } of packages) {
    const at = path.join(folder, name)
    const own = { name, version: '1.0.0', ...manifest }
    for (const [file, text] of Object.entries({ ...files, 'package.json': JSON.stringify(own) }))
      write(path.join(at, 'package', file), text)
    spawnSync('tar', ['czf', 'package.tgz', 'package'], { cwd: at })
    const archive = readFileSync(path.join(at, 'package.tgz'))
    archives.set(`/${name}.tgz`, archive)
    times.set(`/${name}`, released.toISOString())
    manifests.set(`/${name}`, { ...own, dist: { integrity: `sha512-${createHash('sha512').update(archive).digest('base64')}` } })
  }
  const server = createServer(({ headers, url = '' }, response) => {
    const archive = archives.get(url)
    if (archive) return response.end(archive)
    const manifest = manifests.get(url)
    if (!manifest) return response.writeHead(404).end('{}')
    const version = { ...manifest, dist: { ...(manifest as { dist: object }).dist, tarball: `http://${headers.host}${url}.tgz` } }
    const released = times.get(url)
    const time = { created: released, modified: released, '1.0.0': released }
    return response
      .setHeader('content-type', 'application/json')
      .end(JSON.stringify({ name: url.slice(1), 'dist-tags': { latest: '1.0.0' }, versions: { '1.0.0': version }, time }))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}
