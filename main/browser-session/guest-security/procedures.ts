import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { GuestSecurity } from './guard-guest-security.ts'

type SecurityProcedures = GuestSecurity & {
  /** The id of the page in a tab of that window. */
  contentsIn: (windowId: string | undefined, targetId: string) => string | undefined
}

/** The procedures by which windows pass on the person's answers to pages' sign-in and certificate questions. */
export const createSecurityProcedures = ({ contentsIn, exceptions, signIns }: SecurityProcedures) => ({
  live: {
    /** Oldest first. */
    signIns: procedure.handler(({ signal }) =>
      distinct(
        liveRead({ changes: [(onChange) => publisher.subscribe('browser.sign-ins-changed', onChange)], read: signIns.list, signal }),
      ),
    ),
    /** The sites whose certificate the person trusts although the browser doesn't. */
    certificateExceptions: procedure.handler(({ signal }) =>
      distinct(
        liveRead({
          changes: [(onChange) => publisher.subscribe('browser.certificates-changed', onChange)],
          read: exceptions.hosts,
          signal,
        }),
      ),
    ),
  },
  /** Null means "Cancel". Returns whether the page was still waiting. */
  answerSignIn: procedure
    .input(z.object({ id: z.string(), credentials: z.object({ username: z.string(), password: z.string() }).nullable() }))
    .handler(({ input: { credentials, id } }) =>
      signIns.answer(id, credentials && { user: credentials.username, password: credentials.password }),
    ),
  /**
   * The person chose "Continue": trusts the certificate last refused for the page, if it was at this address. The window then reloads the
   * page.
   */
  trustCertificate: procedure.input(z.object({ targetId: z.string(), url: z.string() })).handler(({ context, input }) => {
    const contentsId = contentsIn(context.webContentsId, input.targetId)
    return contentsId !== undefined && exceptions.allowRefused(contentsId, input.url)
  }),
})
