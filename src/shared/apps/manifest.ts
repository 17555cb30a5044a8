import { z } from 'zod'

// Describes how to reach a service that the agent works with. A manifest never contains a key, a token or a password: it is synced to every
// computer of the workspace, while secrets stay on the computer where they were entered.

/** An app's id. It is also the app's key in the workspace, and a word on the command line. */
export const AppSlugSchema = z
  .string()
  .regex(/^[a-z\d](?:[a-z\d-]{0,62}[a-z\d])?$/, { error: ({ input }) => notAnAppId(typeof input === 'string' ? input : '') })

export const notAnAppId = (written: string) => `"${written}" is not an app id (lowercase letters, digits, and hyphens).`

/** The address of a web page or an endpoint. It must not contain a secret. */
export const AddressSchema = z
  .url({ protocol: /^https?$/, error: 'not a web address' })
  .refine((address) => !hasUserInfo(address), 'a user name or password can’t be part of the address')

function hasUserInfo(address: string) {
  const url = URL.parse(address)
  return Boolean(url?.username || url?.password)
}

const OAuthSchema = z.object({ kind: z.literal('oauth'), scope: z.string().optional() })
const BearerSchema = z.object({ kind: z.literal('bearer') })
const BasicSchema = z.object({ kind: z.literal('basic'), user: z.string().optional() })
const HeaderSchema = z.object({
  kind: z.literal('header'),
  header: z.string().regex(/^[\w!#$%&'*+.^`|~-]+$/, 'not the name of a header'),
})
const QuerySchema = z.object({ kind: z.literal('query'), param: z.string().min(1) })
const NoneSchema = z.object({ kind: z.literal('none') })
const EnvSchema = z.object({
  kind: z.literal('env'),
  envVar: z.string().regex(/^[A-Z_]\w*$/i, 'not the name of an environment variable'),
})

const ApiAuthSchema = z.discriminatedUnion('kind', [OAuthSchema, BearerSchema, BasicSchema, HeaderSchema, QuerySchema, NoneSchema])
const McpAuthSchema = z.discriminatedUnion('kind', [OAuthSchema, BearerSchema, HeaderSchema, NoneSchema])
const LocalAuthSchema = z.discriminatedUnion('kind', [NoneSchema, EnvSchema])

/** How an app signs in or uses its key. */
export type AppAuth = z.infer<typeof ApiAuthSchema> | z.infer<typeof LocalAuthSchema>

/** The request that tests whether an API app works. */
export const AppTestRequestSchema = z.object({
  /** Relative to the API's address. */
  path: z.string(),
  method: z.enum(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE']).default('GET'),
  body: z.json().optional(),
})
export type AppTestRequest = z.infer<typeof AppTestRequestSchema>

const common = {
  /** The service in the directory to which the app belongs. */
  service: z.string().optional(),
  /** The person's own name for the app's account. */
  account: z.string().optional(),
}

export const AppManifestSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('api'), url: AddressSchema, auth: ApiAuthSchema, test: AppTestRequestSchema, ...common }),
  z.object({ type: z.literal('mcp'), url: AddressSchema, auth: McpAuthSchema, ...common }),
  z
    .object({
      type: z.literal('mcp-local'),
      /** An npm package for "node", a PyPI package for "python", and for "bundled" the name of a server that is part of the app. */
      package: z.string(),
      runtime: z.enum(['node', 'python', 'bundled']),
      /** Arguments for the server, after its package. */
      args: z.array(z.string()).optional(),
      auth: LocalAuthSchema,
      /** The bundle identifier of the Mac app that the server controls. */
      macApp: z.string().optional(),
      ...common,
    })
    .refine(({ package: name, runtime }) => isPackageOf(runtime, name), {
      path: ['package'],
      error: 'not the name of a package, with or without a version',
    }),
  z.object({
    type: z.literal('web'),
    url: AddressSchema,
    /** Where signing in starts, if not at `url`. */
    signIn: AddressSchema.optional(),
    ...common,
  }),
])
export type AppManifest = z.infer<typeof AppManifestSchema>
export type AppManifestOf<Type extends AppManifest['type']> = Extract<AppManifest, { type: Type }>

const PACKAGES = {
  node: /^(?:@[a-z\d][\w.~-]*\/)?[a-z\d][\w.~-]*(?:@[~^]?\w[\w.+-]*)?$/i,
  // uv would take the name of an interpreter as that interpreter, and not as a package.
  python: /^(?!(?:python|pypy|graalpy)[\d.]*(?:$|[@=[]))[a-z\d](?:[\w.-]*[a-z\d])?(?:\[[\w.,-]+\])?(?:(?:==|@)\w[\w.!+]*)?$/i,
  bundled: /^[a-z\d][a-z\d-]*$/,
}

/** The installers also accept options, folders, files and addresses, which the person wouldn't recognise as such. */
export function isPackageOf(runtime: keyof typeof PACKAGES, name: string) {
  return PACKAGES[runtime].test(name) && !/\.(?:tgz|tar|gz|bz2|xz|zip|whl)$/i.test(name)
}

/** Whether the app itself signs the person in, and not a key or the built-in browser. */
export const signsInDirectly = (manifest: AppManifest): boolean =>
  (manifest.type === 'api' || manifest.type === 'mcp') && manifest.auth.kind === 'oauth'

/** The names of all fields in manifests of any type. */
export const MANIFEST_FIELDS: ReadonlySet<string> = new Set(AppManifestSchema.options.flatMap(({ shape }) => Object.keys(shape)))

/** An app of the workspace. Its guide for the agent is read separately. */
export type AppInfo = {
  slug: string
  /** The name that the person gave the app. */
  name: string
  manifest: AppManifest
  /** Connections and approvals are only valid for this hash. Any change of the manifest gives a new one, except a change of the account. */
  manifestHash: string
}
