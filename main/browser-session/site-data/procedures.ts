import { z } from 'zod'
import type { SiteDataAmounts, SiteDataChoice } from '../../../src/shared/browser/history.ts'
import { procedure } from '../../base/procedures.ts'

/** What the browser has stored for visited sites. */
export type SiteData = {
  amounts: () => Promise<SiteDataAmounts>
  clearBrowsingData: (choice: SiteDataChoice) => Promise<void>
  /** Signs the person out where these pages are, and on all sites that share the sign-in. */
  signOut: (addresses: readonly string[]) => Promise<void>
}

/** The procedures by which windows show and clear this data, under `browsingData`. */
export const createSiteDataProcedures = (siteData: SiteData) => ({
  amounts: procedure.handler(() => siteData.amounts()),
  clear: procedure.input(z.object({ siteData: z.boolean(), cache: z.boolean() })).handler(({ input }) => siteData.clearBrowsingData(input)),
  signOut: procedure.input(z.object({ addresses: z.array(z.url()) })).handler(({ input }) => siteData.signOut(input.addresses)),
})
