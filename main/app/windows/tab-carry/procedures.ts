import { z } from 'zod'
import { MovingTabSchema, PointSchema, TabDestinationSchema } from '../../../../src/shared/tab-carry.ts'
import { procedure } from '../../../base/procedures.ts'
import { getAppWindows } from '../current-windows.ts'

const ReportSchema = z.object({ isOffRow: z.boolean(), point: PointSchema })
const HeldSchema = z.object({ isOnlyTab: z.boolean(), moving: MovingTabSchema })

/** Procedures with which a window moves its tabs to other windows. */
export const tabCarryProcedures = {
  /** A drag in progress. The result of `end` tells the window what it still has. */
  tabCarry: {
    begin: procedure
      .input(HeldSchema.extend({ ...ReportSchema.shape, grab: PointSchema, pointInTab: z.number() }))
      .handler(({ context, input }) => getAppWindows().tabCarry.beginCarry(context.webContentsId, input)),
    update: procedure.input(ReportSchema).handler(({ input }) => getAppWindows().tabCarry.updateCarry(input)),
    end: procedure.input(z.object({ canceled: z.boolean() })).handler(({ input }) => getAppWindows().tabCarry.endTabCarry(input)),
  },
  /** Moves a tab at once, from its menu. */
  moveTab: procedure
    .input(HeldSchema.extend({ to: TabDestinationSchema }))
    .handler(({ context, input }) => getAppWindows().tabCarry.moveTabNow(context.webContentsId, input)),
  /** Reports at which position in this window the dragged tab would be inserted. */
  placeTabCarry: procedure
    .input(z.object({ index: z.int().min(0) }))
    .handler(({ context, input }) => getAppWindows().tabCarry.placeTabCarry(context.webContentsId, input.index)),
}
