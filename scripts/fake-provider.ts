import '@zorva-agent/fake-provider/main';
