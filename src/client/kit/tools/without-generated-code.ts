// Import this before any schema is created. Zod would otherwise generate code at runtime, which the window's content policy refuses.
import { config } from 'zod'

config({ jitless: true })
