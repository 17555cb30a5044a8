import { z } from 'zod'

// How a service that the agent works with is reached. No manifest holds a key, a token or a password: it travels to every computer of
// the workspace, and secrets stay on the one where they were given.

/** An app's id, which is also its key in the workspace and a word on the command line. */
export const AppSlugSchema = z
  .string()
  .regex(/^[a-z\d](?:[a-z\d-]{0,62}[a-z\d])?$/, { error: ({ input }) => notAnAppId(typeof input === 'string' ? input : '') })

export const notAnAppId = (written: string) => `"${written}" is not an app id (lowercase letters, digits, and hyphens).`

/** A page or an endpoint on the web, without a secret in it. */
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

/** How an app signs in or takes its key. */
export type AppAuth = z.infer<typeof ApiAuthSchema> | z.infer<typeof LocalAuthSchema>

/** The request that proves that an API app works. */
export const AppTestRequestSchema = z.object({
  /** Relative to the API's address. */
  path: z.string(),
  method: z.enum(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE']).default('GET'),
  body: z.json().optional(),
})
export type AppTestRequest = z.infer<typeof AppTestRequestSchema>

const common = {
  /** The service in the directory that the app is for. */
  service: z.string().optional(),
  /** The account that the app is signed in as. */
  account: z.string().optional(),
}

export const AppManifestSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('api'), url: AddressSchema, auth: ApiAuthSchema, test: AppTestRequestSchema, ...common }),
  z.object({ type: z.literal('mcp'), url: AddressSchema, auth: McpAuthSchema, ...common }),
  z
    .object({
      type: z.literal('mcp-local'),
      /** An npm package for "node", one of PyPI for "python", and for "bundled" the name of a server that ships with the app. */
      package: z.string(),
      runtime: z.enum(['node', 'python', 'bundled']),
      /** Handed to the server after its package. */
      args: z.array(z.string()).optional(),
      auth: LocalAuthSchema,
      /** The bundle identifier of the Mac app that the server drives. */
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
  // By the name of an interpreter uv runs that, and not a package.
  python: /^(?!(?:python|pypy|graalpy)[\d.]*(?:$|[@=[]))[a-z\d](?:[\w.-]*[a-z\d])?(?:\[[\w.,-]+\])?(?:(?:==|@)\w[\w.!+]*)?$/i,
  bundled: /^[a-z\d][a-z\d-]*$/,
}

/** The installers would also take options, folders, files and addresses, which the person would not see for what they are. */
export function isPackageOf(runtime: keyof typeof PACKAGES, name: string) {
  return PACKAGES[runtime].test(name) && !/\.(?:tgz|tar|gz|bz2|xz|zip|whl)$/i.test(name)
}

/** Whether the app itself signs the person in, rather than by a key or in the built-in browser. */
export const signsInDirectly = (manifest: AppManifest): boolean =>
  (manifest.type === 'api' || manifest.type === 'mcp') && manifest.auth.kind === 'oauth'

/** The names of all fields that manifests of any type have. */
export const MANIFEST_FIELDS: ReadonlySet<string> = new Set(AppManifestSchema.options.flatMap(({ shape }) => Object.keys(shape)))

/** An app of the workspace. Its guide, which the agent reads, is read apart. */
export type AppInfo = {
  slug: string
  /** As the person named it. */
  name: string
  manifest: AppManifest
  /** What connections and approvals are pinned to: another one once the manifest says anything else but another account. */
  manifestHash: string
}
