import { AppManifestSchema, type AppManifest } from '../../../src/shared/apps/manifest.ts'
import { parseAuth } from '../connections/parse-auth.ts'
import { bundledMacAppHere } from '../../base/mac/mac-apps.ts'
import type { AppCatalogEntry } from './entry.ts'
import { catalogWayIn, type WayIn } from './way-in.ts'

/** The manifest of an app for a service, by the service's way in. Undefined if the directory leaves something for the agent to find out. */
export function manifestOfService(entry: AppCatalogEntry, way: WayIn = catalogWayIn(entry)): AppManifest | undefined {
  return AppManifestSchema.safeParse({ ...fieldsOf(way), service: entry.slug }).data
}

function fieldsOf(way: WayIn): object {
  switch (way.kind) {
    case 'mcp':
      return { type: 'mcp', url: way.endpoint, auth: parseAuth(way.auth, 'mcp') }
    case 'api':
      return { type: 'api', url: way.endpoint, auth: parseAuth(way.auth, 'api'), test: way.test }
    case 'local':
      return { type: 'mcp-local', package: way.package, runtime: way.runtime, args: way.args, auth: parseAuth(way.auth, 'mcp-local') }
    case 'mac-app': {
      const server = bundledMacAppHere(way.bundleId)?.server
      return { type: 'mcp-local', package: server, runtime: 'bundled', auth: { kind: 'none' }, macApp: way.bundleId }
    }
    case 'web':
      return { type: 'web', url: way.url, signIn: way.signIn }
  }
}
