export const app = { whenReady: async () => {} };
export const contextBridge = { exposeInMainWorld(_name: string, _value: unknown) {} };
