import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { z } from 'zod'

// Desktop apps that talk to browser extensions leave a small manifest file where Chrome looks for it (native messaging).

type HostManifest = {
  path: string
  /** The extensions that may talk to it, as `chrome-extension://<id>/`. */
  allowed_origins: string[]
}

export type Computer = { platform: NodeJS.Platform; home: string; run: RunProgram }

const REGISTRY_TIMEOUT_MS = 5000

const HostManifestSchema = z.object({
  path: z.string(),
  allowed_origins: z.array(z.unknown()).transform((origins) => origins.filter((origin) => typeof origin === 'string')),
})

/** The first usable manifest of a host, or null. */
export async function readHostManifest(host: string, computer: Computer): Promise<HostManifest | null> {
  const paths = computer.platform === 'win32' ? path.win32 : path.posix
  for await (const file of manifestFiles(host, computer)) {
    try {
      const manifest = HostManifestSchema.parse(JSON.parse(await readFile(file, 'utf8')))
      // On Windows, the program's path may be relative to the manifest.
      return { ...manifest, path: paths.resolve(paths.dirname(file), manifest.path) }
    } catch {
      // The file is missing or unusable.
    }
  }
  return null
}

async function* manifestFiles(host: string, { home, platform, run }: Computer): AsyncGenerator<string> {
  if (platform === 'win32') {
    for (const root of ['HKCU', 'HKLM']) {
      const file = await readRegistryDefault(`${root}\\Software\\Google\\Chrome\\NativeMessagingHosts\\${host}`, run)
      if (file) yield file
    }
  }
  for (const folder of FOLDERS.get(platform) ?? [])
    yield path.posix.join(
      folder.replace('~', () => home),
      `${host}.json`,
    )
}

const FOLDERS = new Map<NodeJS.Platform, string[]>([
  ['darwin', ['/Library/Google/Chrome/NativeMessagingHosts', '~/Library/Application Support/Google/Chrome/NativeMessagingHosts']],
  ['linux', ['/etc/opt/chrome/native-messaging-hosts', '~/.config/google-chrome/NativeMessagingHosts']],
])

/** The default value of a Windows registry key, or null. */
async function readRegistryDefault(key: string, run: RunProgram): Promise<string | null> {
  const { code, stdout } = await run('reg.exe', ['query', key, '/ve'], { timeoutMs: REGISTRY_TIMEOUT_MS })
  return (code === 0 && /REG_SZ[ \t]+(.+?)\s*$/m.exec(stdout)?.[1]) || null
}
