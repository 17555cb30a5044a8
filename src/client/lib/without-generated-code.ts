// Imported before any schema is made: schemas would try to write code for themselves, which the window's content policy refuses.
import { config } from 'zod'

config({ jitless: true })
