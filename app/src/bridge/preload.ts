import { contextBridge } from 'electron';

contextBridge.exposeInMainWorld('tvr', {});
