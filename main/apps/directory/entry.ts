import { z } from 'zod'
import { AddressSchema, AppSlugSchema, AppTestRequestSchema, isPackageOf } from '../../../src/shared/apps/manifest.ts'

/**
 * One way in to a service. `auth` says how to sign in: "none"; "oauth", where the app registers itself as a client; "oauth-client", where
 * it uses the client named by `clientId`; or where a key goes, in the syntax of the app command's `--auth`.
 */
const InterfaceSchema = z.object({
  /** "mcp"; any other value means an API. */
  format: z.string(),
  endpoint: AddressSchema.optional(),
  auth: z.string().optional(),
  clientId: z.string().optional(),
  scope: z.string().optional(),
  authorizationParams: z.record(z.string(), z.string()).optional(),
  authorizationEndpoint: AddressSchema.optional(),
  /** "api" if the platform holds the client's secret and redeems the code. */
  tokenExchange: z.literal('api').optional(),
  /** The page on which a person gets a key. */
  keyPage: AddressSchema.optional(),
})
export type CatalogInterface = z.infer<typeof InterfaceSchema>

/** A published server that runs on this computer. */
const LocalServerSchema = z
  .object({
    package: z.string(),
    runtime: z.enum(['node', 'python']),
    args: z.array(z.string()).optional(),
    /** "none", or "env:<NAME>" if the server reads a key from that environment variable. */
    auth: z
      .string()
      .regex(/^(?:none|env:\w+)$/)
      .default('none'),
    keyPage: AddressSchema.optional(),
  })
  .refine(({ package: name, runtime }) => isPackageOf(runtime, name))

export const AppCatalogEntrySchema = z.object({
  slug: AppSlugSchema,
  name: z.string().min(1),
  /** The host of the service's own site. */
  domain: z.string().regex(/^[a-z\d](?:[a-z\d.-]*[a-z\d])?$/i),
  /** The signed-in web app, if that isn't the site itself. */
  home: AddressSchema.optional(),
  /** The page on which a web sign-in starts. */
  signIn: AddressSchema.optional(),
  /** The address of a single account, with "{account}" as the placeholder. */
  accountHome: z
    .string()
    .regex(/^https?:\/\/.*\{account\}/)
    .optional(),
  /** One line on what the service is. */
  tagline: z.string(),
  /** The first paragraph of the guide that an app starts with. */
  description: z.string(),
  /** Other names that people use for it. */
  aliases: z.array(z.string()).optional(),
  family: z.string().optional(),
  category: z.string(),
  /** "hidden" if only a search for its name should find it. */
  tier: z.string().optional(),
  interfaces: z.array(InterfaceSchema).default([]),
  localServer: LocalServerSchema.optional(),
  macApp: z.object({ bundleId: z.string(), name: z.string() }).optional(),
  /** The service has no web pages to work in. Its Mac app is the only way in. */
  onlyOnMac: z.boolean().optional(),
  apiGuide: z
    .object({ endpoints: z.string().optional(), conventions: z.string().optional(), test: AppTestRequestSchema.optional() })
    .optional(),
  /** How much the service is used. Listings are sorted by this, highest first. */
  use: z.number().default(0),
})
export type AppCatalogEntry = z.infer<typeof AppCatalogEntrySchema>

/** Entries are validated one by one, so that one in a newer format doesn't cost the others. */
export const AppCatalogDocumentSchema = z.object({ revision: z.string(), entries: z.array(z.unknown()) })

export const serviceHomePage = ({ domain, home }: Pick<AppCatalogEntry, 'domain' | 'home'>): string => home ?? `https://${domain}`

/** The makers of several services. */
export const APP_FAMILIES: Readonly<Record<string, string>> = {
  apple: 'Apple',
  atlassian: 'Atlassian',
  google: 'Google',
  meta: 'Meta',
  microsoft: 'Microsoft',
}
