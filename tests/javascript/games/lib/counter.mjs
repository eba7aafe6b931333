let calls = 0;
export const count = () => ++calls;
export const url = import.meta.url;
