// node judge_wgsl.mjs FILE: has a real compiler make a render pipeline of a shader. Ends with 1 if it refuses.
import {readFileSync} from 'node:fs';
import {join} from 'node:path';
import {pathToFileURL} from 'node:url';

const {create} = await import(pathToFileURL(join(process.env.NODE_PATH, 'webgpu/index.js')));
const gpu = create(['backend=null']);
const device = await (await gpu.requestAdapter()).requestDevice();
device.pushErrorScope('validation');
const module = device.createShaderModule({code: readFileSync(process.argv[2], 'utf8')});
const attributes = [0, 1].map(place => ({shaderLocation: place, offset: 8 * place, format: 'float32x2'}));
device.createRenderPipeline({
  layout: 'auto',
  vertex: {module, entryPoint: 'vs_main', buffers: [{arrayStride: 16, attributes}]},
  fragment: {module, entryPoint: 'fs_main', targets: [{format: 'rgba8unorm'}]},
});
const fault = await device.popErrorScope();
console.log(fault ? fault.message : 'accepted');
process.exit(fault ? 1 : 0);
