const { contextBridge, ipcRenderer } = require("electron");

contextBridge.exposeInMainWorld("bare", { call: (payload) => ipcRenderer.invoke("bare", payload) });
