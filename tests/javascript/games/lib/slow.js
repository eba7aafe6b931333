import { count, url } from "./counter";

await new Promise((go) => setTimeout(go, 1));
export default `${url} and ${count()}`;
