import type { AppTestRequest } from '../../../src/shared/apps/manifest.ts'
import { bundledMacAppHere } from '../../base/mac/mac-apps.ts'
import { serviceHomePage, type AppCatalogEntry, type CatalogInterface } from './entry.ts'
import { hasOwnClient, signsInToApi } from './lookup.ts'

/** How a service is reached. `auth` says where a key goes, in the syntax of the app command's `--auth`. */
export type WayIn =
  /** Without `auth`, people sign in with the server itself. */
  | { kind: 'mcp'; endpoint: string; auth?: string; keyPage?: string }
  | { kind: 'api'; endpoint: string; auth: string; keyPage?: string; test?: AppTestRequest }
  | ({ kind: 'local' } & NonNullable<AppCatalogEntry['localServer']>)
  | { kind: 'mac-app'; bundleId: string; name: string }
  | { kind: 'web'; url: string; signIn?: string }

/** The way in to a service that a person can complete with what the app has. All listings and setups use this one. */
export function catalogWayIn(entry: AppCatalogEntry): WayIn {
  const { apiGuide, interfaces, localServer, macApp, signIn } = entry
  const test = apiGuide?.test && { test: apiGuide.test }
  const reachable = interfaces.flatMap((way) => (way.endpoint === undefined ? [] : [{ ...way, endpoint: way.endpoint }]))

  const mcp = reachable.find(({ format }) => format === 'mcp')
  if (mcp?.auth === 'none') return { kind: 'mcp', endpoint: mcp.endpoint, auth: 'none' }
  if (mcp && signsIn(mcp)) return { kind: 'mcp', endpoint: mcp.endpoint }
  if (mcp?.auth && mcp.keyPage && MCP_KEY_PLACEMENT.test(mcp.auth))
    return { kind: 'mcp', endpoint: mcp.endpoint, auth: mcp.auth, keyPage: mcp.keyPage }

  const signedIn = reachable.find(signsInToApi)
  if (signedIn) return { kind: 'api', endpoint: signedIn.endpoint, auth: 'oauth', ...test }
  if (localServer) return { kind: 'local', ...localServer }
  const withKey = reachable.find(({ auth = '', format, keyPage }) => format !== 'mcp' && keyPage && KEY_PLACEMENT.test(auth))
  if (withKey?.auth && withKey.keyPage)
    return { kind: 'api', endpoint: withKey.endpoint, auth: withKey.auth, keyPage: withKey.keyPage, ...test }
  if (macApp && bundledMacAppHere(macApp.bundleId)) return { kind: 'mac-app', ...macApp }
  return { kind: 'web', url: serviceHomePage(entry), ...(signIn && { signIn }) }
}

/** Whether people can sign in with the server. They can't if it wants a client that each person would have to register. */
const signsIn = (way: CatalogInterface) => way.auth === undefined || way.auth === 'oauth' || hasOwnClient(way)

const MCP_KEY_PLACEMENT = /^(?:bearer$|header:.)/
const KEY_PLACEMENT = /^(?:bearer$|basic$|basic:.|header:.|query:.)/
