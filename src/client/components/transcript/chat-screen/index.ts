export { ChatScreen, type ChatScreenProps } from './chat-screen.tsx'
export { ChatScreenServicesContext, type ChatScreenServices, type ModelPickerProps } from './chat-screen-services.ts'
