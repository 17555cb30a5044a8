import { z } from 'zod'
import { AddressSchema, AppSlugSchema, AppTestRequestSchema, isPackageOf } from '../../../src/shared/apps/manifest.ts'

/**
 * One way in to a service. `auth` says how it is opened: "none"; "oauth", a sign-in for which the app registers itself; "oauth-client",
 * one for which the app has the client named by `clientId`; or where a key goes, in the words of the app command's `--auth`.
 */
const InterfaceSchema = z.object({
  /** "mcp"; any other word is an API. */
  format: z.string(),
  endpoint: AddressSchema.optional(),
  auth: z.string().optional(),
  clientId: z.string().optional(),
  scope: z.string().optional(),
  authorizationParams: z.record(z.string(), z.string()).optional(),
  authorizationEndpoint: AddressSchema.optional(),
  /** "api" where our platform holds the client's secret and redeems the code. */
  tokenExchange: z.literal('api').optional(),
  /** Where a person gets a key. */
  keyPage: AddressSchema.optional(),
})
export type CatalogInterface = z.infer<typeof InterfaceSchema>

/** A published server that runs on this computer. */
const LocalServerSchema = z
  .object({
    package: z.string(),
    runtime: z.enum(['node', 'python']),
    args: z.array(z.string()).optional(),
    /** "none", or "env:<NAME>" for a key that it reads from its environment. */
    auth: z
      .string()
      .regex(/^(?:none|env:\w+)$/)
      .default('none'),
    keyPage: AddressSchema.optional(),
  })
  .refine(({ package: name, runtime }) => isPackageOf(runtime, name))

/** A service that people work with. */
export const AppCatalogEntrySchema = z.object({
  slug: AppSlugSchema,
  name: z.string().min(1),
  /** The host of its own site. */
  domain: z.string().regex(/^[a-z\d](?:[a-z\d.-]*[a-z\d])?$/i),
  /** The signed-in web app, where it isn't the site itself. */
  home: AddressSchema.optional(),
  /** Where a sign-in on the web starts. */
  signIn: AddressSchema.optional(),
  /** The address of one account, with "{account}" in its place. */
  accountHome: z
    .string()
    .regex(/^https?:\/\/.*\{account\}/)
    .optional(),
  /** One line on what it is. */
  tagline: z.string(),
  /** The paragraph with which an app's first guide opens. */
  description: z.string(),
  /** What people call it besides its name. */
  aliases: z.array(z.string()).optional(),
  family: z.string().optional(),
  category: z.string(),
  /** "hidden" for what a search finds only by its name. */
  tier: z.string().optional(),
  interfaces: z.array(InterfaceSchema).default([]),
  localServer: LocalServerSchema.optional(),
  macApp: z.object({ bundleId: z.string(), name: z.string() }).optional(),
  /** It has no pages to work in: without its Mac app, there is no way in. */
  onlyOnMac: z.boolean().optional(),
  apiGuide: z
    .object({ endpoints: z.string().optional(), conventions: z.string().optional(), test: AppTestRequestSchema.optional() })
    .optional(),
  /** How much it is used: listings have the greatest first. */
  use: z.number().default(0),
})
export type AppCatalogEntry = z.infer<typeof AppCatalogEntrySchema>

/** Entries are checked one by one, so that one that a later build writes otherwise doesn't cost the others. */
export const AppCatalogDocumentSchema = z.object({ revision: z.string(), entries: z.array(z.unknown()) })

export const homeOf = ({ domain, home }: Pick<AppCatalogEntry, 'domain' | 'home'>): string => home ?? `https://${domain}`

/** The makers of several services. */
export const APP_FAMILIES: Readonly<Record<string, string>> = {
  apple: 'Apple',
  atlassian: 'Atlassian',
  google: 'Google',
  meta: 'Meta',
  microsoft: 'Microsoft',
}
