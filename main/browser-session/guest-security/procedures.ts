import { z } from 'zod'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { GuestSecurity } from './guard-guest-security.ts'

type SecurityProcedures = GuestSecurity & {
  /** The id of the page that a tab of that window shows. */
  contentsIn: (windowId: string | undefined, targetId: string) => string | undefined
}

/** How windows answer for the person what pages ask. */
export const createSecurityProcedures = ({ contentsIn, exceptions, signIns }: SecurityProcedures) => ({
  live: {
    /** The oldest first. */
    signIns: procedure.handler(({ signal }) =>
      distinct(
        liveRead({ changes: [(onChange) => publisher.subscribe('browser.sign-ins-changed', onChange)], read: signIns.list, signal }),
      ),
    ),
    /** The sites whose certificate the person trusts although the browser does not. */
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
  /** Null is "Cancel". Answers whether the page still waited. */
  answerSignIn: procedure
    .input(z.object({ id: z.string(), credentials: z.object({ username: z.string(), password: z.string() }).nullable() }))
    .handler(({ input: { credentials, id } }) =>
      signIns.answer(id, credentials && { user: credentials.username, password: credentials.password }),
    ),
  /** "Continue": trusts what the page was refused last, if that was at this address. The window then loads it again. */
  trustCertificate: procedure.input(z.object({ targetId: z.string(), url: z.string() })).handler(({ context, input }) => {
    const contentsId = contentsIn(context.webContentsId, input.targetId)
    return contentsId !== undefined && exceptions.allowRefused(contentsId, input.url)
  }),
})
