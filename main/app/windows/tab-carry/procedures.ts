import { z } from 'zod'
import { MovingTabSchema, PointSchema, TabDestinationSchema } from '../../../../src/shared/tab-carry.ts'
import { procedure } from '../../../base/procedures.ts'
import { getAppWindows } from '../current-windows.ts'

const ReportSchema = z.object({ isOffRow: z.boolean(), point: PointSchema })
const HeldSchema = z.object({ isOnlyTab: z.boolean(), moving: MovingTabSchema })

/** How a window has its tabs taken to other windows. */
export const tabCarryProcedures = {
  /** A drag that is under way. What the end answers says what the window still holds. */
  tabCarry: {
    begin: procedure
      .input(HeldSchema.extend({ ...ReportSchema.shape, grab: PointSchema, pointInTab: z.number() }))
      .handler(({ context, input }) => getAppWindows().tabCarry.beginCarry(context.webContentsId, input)),
    update: procedure.input(ReportSchema).handler(({ input }) => getAppWindows().tabCarry.updateCarry(input)),
    end: procedure.input(z.object({ canceled: z.boolean() })).handler(({ input }) => getAppWindows().tabCarry.endTabCarry(input)),
  },
  /** At once, as a tab's menu asks for it. */
  moveTab: procedure
    .input(HeldSchema.extend({ to: TabDestinationSchema }))
    .handler(({ context, input }) => getAppWindows().tabCarry.moveTabNow(context.webContentsId, input)),
  /** Where among this window's tabs the one that is carried over its strip would land. */
  placeTabCarry: procedure
    .input(z.object({ index: z.int().min(0) }))
    .handler(({ context, input }) => getAppWindows().tabCarry.placeTabCarry(context.webContentsId, input.index)),
}
